// A text put together from dictations, and dictated or typed right here. It is stored nowhere, but
// stays for as long as the window's page.

import { ArrowDown, ArrowUp, Mic, NotebookPen, Square, X } from "lucide-react";
import { useEffect, useRef, useState, type FocusEvent } from "react";

import type { DictationId, ResultView } from "../../bindings";
import { Dialog } from "../../controls/dialog";
import { useAction } from "../../controls/hooks";
import { IconButton } from "../../controls/icon_button";
import { call, tell } from "../../core/bridge";
import { sameToken } from "../../core/revision";
import { useText } from "../../texts";
import { isAtRest, useProduct } from "../shared/product";
import { readText } from "./stored_texts";

interface Fragment {
  id: number;
  text: string;
}

export interface Draft {
  fragments: Fragment[];
  change(fragments: Fragment[]): void;
  isOpen: boolean;
  /** With texts, these come after what is there. */
  open(texts?: string[]): void;
  close(): void;
  /** Dictations are being chosen in the list, for the draft or to be deleted. */
  selecting: boolean;
  select(selecting: boolean): void;
}

let lastId = 0;
const fragment = (text: string): Fragment => ({ id: ++lastId, text });
const hasText = ({ text }: Fragment) => text.trim() !== "";
const joined = (fragments: Fragment[]) =>
  fragments
    .filter(hasText)
    .map(({ text }) => text)
    .join("\n\n");

/** As when the core pastes: words don't run into each other. */
function spaced(text: string, before: string): string {
  const joins = /[\p{L}\p{N}!%),.:;?\]}—”…»]$/u.test(before) && /^[\p{L}\p{N}([{"«—“]/u.test(text);
  return joins ? ` ${text}` : text;
}

// While another section is shown.
let kept = { scope: "", fragments: [] as Fragment[] };
export const draftHasText = () => kept.fragments.some(hasText);

/** It belongs to one account. */
export function useDraft(): Draft {
  const { draftScopeId, accountScopeId } = useProduct().value;
  const scope = draftScopeId ?? accountScopeId;
  const [held, hold] = useState(kept);
  const [isOpen, setOpen] = useState(false);
  const [selecting, select] = useState(false);
  const fragments = held.scope === scope ? held.fragments : [];
  const change = (next: Fragment[]) => hold((kept = { scope, fragments: next }));
  return {
    fragments,
    change,
    isOpen,
    open(texts) {
      if (texts) change([...fragments.filter(hasText), ...texts.map(fragment)]);
      else if (fragments.length === 0) change([fragment("")]);
      select(false);
      setOpen(true);
    },
    close: () => setOpen(false),
    selecting,
    select,
  };
}

export function DraftButton({ draft }: { draft: Draft }) {
  const t = useText();
  return (
    <button
      type="button"
      className="btn draft-button"
      title={t("v7.openDraft")}
      aria-label={t("v7.draft")}
      onClick={() => draft.open()}
    >
      <NotebookPen size={16} aria-hidden="true" />
      <span>{t("v7.draft")}</span>
      {draft.fragments.some(hasText) && <i />}
    </button>
  );
}

/**
 * The core pastes into other programs; here the page does it, as long as the dialog keeps the focus.
 * `insert` puts a text to where the caret is.
 */
function useOwnTexts(insert: (text: string) => void) {
  const last = useProduct().value.lastResult;
  const field = useRef<{ id: string; known: Promise<unknown> } | null>(null);
  const arrived = useRef(last?.id);

  const name = () => {
    const id = crypto.randomUUID();
    field.current = { id, known: call("draft_focus", { field: id, active: true }) };
    field.current.known.catch(() => {});
  };
  const forget = () => {
    if (field.current) tell("draft_focus", { field: field.current.id, active: false });
    field.current = null;
  };
  useEffect(() => forget, []);

  const latest = useRef(insert); // the user may write on while the text is being read
  latest.current = insert;
  useEffect(() => {
    const take = async (result: ResultView) => {
      const named = field.current?.id;
      if (!named || result.completeness !== "complete" || result.revision !== "1") return;
      const token = await call("draft_target", { field: named, id: result.id });
      if (token?.id !== result.id) return;
      const text = await readText(result, result.effectiveVariant);
      if (!text || field.current?.id !== named) return;
      latest.current(text);
      await call("draft_inserted", { token });
    };
    if (!last || last.id === arrived.current) return;
    arrived.current = last.id;
    take(last).catch(() => {}); // then it waits as the last dictation
  }, [last]);

  return {
    /** Once the core knows it. */
    field: async () => {
      const named = field.current;
      if (!named) throw new Error("The draft has no focus");
      await named.known;
      return named.id;
    },
    focus: {
      onFocus: () => field.current ?? name(),
      onBlur: ({ currentTarget, relatedTarget }: FocusEvent) =>
        currentTarget.contains(relatedTarget as Node | null) || forget(),
    },
  };
}

export function DraftDialog({ draft }: { draft: Draft }) {
  const t = useText();
  const { value: product } = useProduct();
  const { fragments, change, close } = draft;
  const [copied, setCopied] = useState(false);
  const [own, setOwn] = useState<DictationId | null>(null);
  const copy = useAction();
  const dictate = useAction();
  const box = useRef<HTMLDivElement>(null);
  const area = useRef<HTMLTextAreaElement | null>(null);
  const areas = () => [...box.current!.querySelectorAll("textarea")];

  const update = (next: Fragment[]) => {
    setCopied(false);
    change(next);
  };
  const write = (id: number, text: string) =>
    update(fragments.map((one) => (one.id === id ? { id, text } : one)));
  const swap = (place: number) =>
    update(fragments.toSpliced(place, 2, fragments[place + 1]!, fragments[place]!));

  const { field, focus } = useOwnTexts((text) => {
    const into = target();
    const { selectionStart: start, selectionEnd: end, value } = into;
    into.setRangeText(spaced(text, value.slice(0, start)), start, end, "end");
    write(Number(into.dataset.dictationDraft), into.value);
  });
  useEffect(() => {
    const last = areas().at(-1)!;
    last.focus();
    last.setSelectionRange(last.value.length, last.value.length);
  }, [fragments.length]);

  const phase = product.capture?.phase;
  const isOwn = !isAtRest(product) && sameToken(own, product.capture?.token);
  const listens = isOwn && (phase === "quiet" || phase === "speech");
  const isReady = product.preparation?.phase === "ready";
  const mayDictate = isAtRest(product) ? isReady : listens && product.capture!.canFinish;
  const text = joined(fragments);
  const busy = copy.busy || dictate.busy || isOwn;

  const target = () => (areas().includes(area.current!) ? area.current! : areas().at(-1)!);
  const dictateHere = async () => {
    // A button that the keyboard pressed would lose the focus once it is disabled, and the text with it.
    target().focus();
    if (isOwn) await call("stop_capture", { token: own! });
    else setOwn(await call("begin_dictation", { style: "HandsFree", draftField: await field() }));
  };
  const stage = listens ? "Listening" : phase === "opening" ? "Opening" : "Processing";
  const status = copied ? "v7.copied" : isOwn && `v7.draft${stage}`;
  return (
    <Dialog title={t("v7.draft")} close={close} busy={busy} wide>
      <div ref={box} className="draft" {...focus}>
        <p>{t("v7.draftHint")}</p>
        {fragments.map(({ id, text }, place) => (
          <div key={id} className="fragment">
            <textarea
              className="field"
              data-dictation-draft={id}
              rows={fragments.length === 1 ? 7 : 3}
              value={text}
              dir="auto"
              aria-label={t("v7.fragment", { n: place + 1 })}
              placeholder={t(isReady ? "v7.draftPlaceholder" : "v7.draftWrite")}
              onFocus={({ target }) => (area.current = target)}
              onChange={({ target }) => write(id, target.value)}
            />
            {(fragments.length > 1 || text) && (
              <div className="fragment-tools">
                {fragments.length > 1 && (
                  <>
                    <IconButton
                      icon={ArrowUp}
                      label={t("v7.up")}
                      disabled={place === 0}
                      onClick={() => swap(place - 1)}
                    />
                    <IconButton
                      icon={ArrowDown}
                      label={t("v7.down")}
                      disabled={place === fragments.length - 1}
                      onClick={() => swap(place)}
                    />
                  </>
                )}
                <IconButton
                  icon={X}
                  label={t("v7.removeFragment")}
                  onClick={() =>
                    fragments.length > 1
                      ? update(fragments.filter((one) => one.id !== id))
                      : write(id, "")
                  }
                />
              </div>
            )}
          </div>
        ))}
        {dictate.failed && <p role="alert">{t("v7.draftRecordError")}</p>}
        {copy.failed && <p role="alert">{t("v7.failed")}</p>}
        <div className="buttons">
          {status && <span role="status">{t(status)}</span>}
          <button
            type="button"
            className="btn"
            disabled={busy}
            onClick={() => {
              close();
              draft.select(true);
            }}
          >
            {t("v7.fromHistory")}
          </button>
          <button
            type="button"
            className="btn"
            disabled={dictate.busy || !mayDictate}
            title={isReady ? undefined : t("v7.draftUnavailable")}
            // The caret stays.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => {
              setCopied(false);
              void dictate.run(dictateHere);
            }}
          >
            {isOwn ? <Square size={14} aria-hidden="true" /> : <Mic size={16} aria-hidden="true" />}
            {t(isOwn ? "v7.draftStop" : "v7.draftStart")}
          </button>
          <button
            type="button"
            className="btn primary"
            disabled={!text || busy}
            onClick={() => void copy.run(() => navigator.clipboard.writeText(text)).then(setCopied)}
          >
            {t("v7.draftCopy")}
          </button>
        </div>
      </div>
    </Dialog>
  );
}
