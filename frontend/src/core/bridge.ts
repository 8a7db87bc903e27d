// The only two roads between a page and the core: calls with one answer, and events. An answer or
// a payload reaches its caller only in the shape that the core declares for it.

import type { z } from "zod";

import type { parameters } from "../bindings";
import { payloads, results } from "./state";

type Command = keyof typeof parameters;
type Arguments<Name extends Command> = z.input<(typeof parameters)[Name]>;

/** Throws the core's error exactly as the core sent it. */
export async function call<Name extends Command>(
  command: Name,
  args: Arguments<Name>,
): Promise<z.output<(typeof results)[Name]>> {
  const reply = await fetch(`/ipc/${command}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(args),
  });
  const isJson = reply.headers.get("content-type")?.startsWith("application/json");
  const value: unknown = isJson ? await reply.json() : await reply.blob();
  if (!reply.ok) throw value;
  return results[command].parse(value);
}

/** For what the core shall know, and the page can't help if it doesn't. */
export function tell<Name extends Command>(command: Name, args: Arguments<Name>): void {
  call(command, args).catch(() => {});
}

type Handler = (payload: unknown) => void;
const handlers = new Map<string, Set<Handler>>();

/** Calls the handler for each such event until the returned function is called. */
export function listen<Name extends keyof typeof payloads>(
  event: Name,
  handler: (payload: z.output<(typeof payloads)[Name]>) => void,
): () => void {
  const listeners = handlers.get(event) ?? new Set();
  handlers.set(event, listeners);
  const own: Handler = (payload) => {
    const read = payloads[event].safeParse(payload);
    if (read.success) handler(read.data);
  };
  listeners.add(own);
  return () => void listeners.delete(own);
}

/** What the core knows before the page starts, and what doesn't change while it runs. */
export interface System {
  platform: string;
  version: string;
  /** As the environment gives it, such as "de_DE.UTF-8"; empty when there is none. */
  locale: string;
}

declare global {
  interface Window {
    __event?: (event: string, payload: unknown) => void;
    __system?: System;
  }
}

if (typeof window !== "undefined") {
  window.__event = (event, payload) => {
    for (const handler of [...(handlers.get(event) ?? [])]) handler(payload);
  };
}

export const system: System = (typeof window !== "undefined" && window.__system) || {
  platform: "linux",
  version: "",
  locale: "",
};
