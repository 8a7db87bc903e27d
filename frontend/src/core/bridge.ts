// The only two roads between a page and the core: calls with one answer, and events. An answer or
// a payload reaches its caller only in the shape that the caller states, and the compiler checks that
// this shape takes everything that the core may send.

import { z } from "zod";

import type { Commands, Events } from "../bindings";

/** As it travels: a member that may be missing is left out, never null. */
type Sent<T> = T extends readonly (infer Item)[]
  ? Sent<Item>[]
  : T extends object
    ? { [K in keyof T]: undefined extends T[K] ? Exclude<Sent<T[K]>, null> : Sent<T[K]> }
    : T;
type Fits<Shape extends z.ZodTypeAny, T> = unknown extends T
  ? Shape
  : [Sent<T>] extends [z.input<Shape>]
    ? Shape
    : never;

/** Throws the core's error exactly as the core sent it. */
export async function call<Name extends keyof Commands, Shape extends z.ZodTypeAny>(
  command: Name,
  args: Commands[Name]["arguments"],
  shape: Fits<Shape, Commands[Name]["result"]>,
): Promise<z.output<Shape>> {
  const reply = await fetch(`/ipc/${command}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(args),
  });
  const value: unknown = await reply.json();
  if (!reply.ok) throw value;
  return shape.parse(value);
}

type Handler = (payload: unknown) => void;
const handlers = new Map<string, Set<Handler>>();

/** Calls the handler for each such event until the returned function is called. */
export function listen<Name extends keyof Events, Shape extends z.ZodTypeAny>(
  event: Name,
  shape: Fits<Shape, Events[Name]>,
  handler: (payload: z.output<Shape>) => void,
): () => void {
  const listeners = handlers.get(event) ?? new Set();
  handlers.set(event, listeners);
  const own: Handler = (payload) => {
    const read = shape.safeParse(payload);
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
