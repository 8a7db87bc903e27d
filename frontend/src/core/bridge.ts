// The only two roads between a page and the core: calls with one answer, and events.

/** Answers with the command's result, or throws the core's error exactly as the core sent it. */
export async function invoke(
  command: string,
  args: Record<string, unknown> = {},
  headers: Record<string, string> = {},
): Promise<unknown> {
  const reply = await fetch(`/ipc/${command}`, {
    method: "POST",
    headers: { "content-type": "application/json", ...headers },
    body: JSON.stringify(args),
  });
  const json = reply.headers.get("content-type")?.startsWith("application/json");
  const value: unknown = json ? await reply.json() : await reply.arrayBuffer();
  if (!reply.ok) throw value;
  return value;
}

type Handler = (payload: unknown) => void;
const handlers = new Map<string, Set<Handler>>();

/** Calls the handler for each event of that name until the returned function is called. */
export function listen(event: string, handler: Handler): () => void {
  const listeners = handlers.get(event) ?? new Set();
  handlers.set(event, listeners);
  listeners.add(handler);
  return () => void listeners.delete(handler);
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
