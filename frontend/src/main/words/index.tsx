// The user's dictionary: words, replacements and quick phrases.

import { ChevronDown, Download, Plus, Search, Upload, X } from "lucide-react";
import { useEffect, useState } from "react";

import { Choice } from "../../controls/choice";
import { Confirm } from "../../controls/dialog";
import { useAction, useLoaded } from "../../controls/hooks";
import { IconButton } from "../../controls/icon_button";
import { call, listen } from "../../core/bridge";
import { useText } from "../../texts";
import { InHeading } from "../shared/heading";
import { useProduct } from "../shared/product";
import { Editor } from "./editor";
import { WordRow } from "./row";
import { matches, pendingAliases, readRules, termOf, type Entry, type Kind } from "./rules";
import "./words.css";

const KINDS: Kind[] = ["hint", "replace", "phrase"];

export function Words() {
  return <Dictionary key={useProduct().value.accountScopeId} />;
}

function Learning() {
  const t = useText();
  const { value: learns } = useLoaded(() => call("word_learning_enabled", {}));
  const { withoutSaving } = useProduct().value.historyPolicy;
  const key = withoutSaving
    ? "v7.privateNote"
    : learns === undefined
      ? "v7.learnInfo"
      : learns
        ? "v7.learnWatch"
        : "v7.learnOff";
  return (
    <p className="words-info">
      {t(key)}
      {t("v7.betweenSentences")}
      <a className="words-link" href="#settings/text">
        {t("v7.configureLearning")}
      </a>
    </p>
  );
}

/** Those of an older version, whose settings were damaged. */
function DamagedWords() {
  const t = useText();
  const { value: file } = useLoaded(() => call("damaged_words_file", {}));
  return file ? <p role="alert">{t("v7.damagedWords", { file })}</p> : null;
}

function Dictionary() {
  const t = useText();
  const rules = useLoaded(readRules, ["dictionary-learned"]);
  // After a failed reading the old ones stay.
  const [shown, setShown] = useState<Entry[]>([]);
  if (rules.value && rules.value !== shown) setShown(rules.value);

  const [kind, setKind] = useState<Kind>("hint");
  const [search, setSearch] = useState("");
  const [editor, setEditor] = useState<{ entry?: Entry }>();
  const [removed, setRemoved] = useState<Entry>();
  const [unfolded, setUnfolded] = useState(false);
  const action = useAction();
  const removal = useAction();
  const transfer = useAction();
  const [refused, setRefused] = useState<string>(); // where the last import failed
  useEffect(() => listen("dictionary-import-refused", setRefused), []);

  const open = (next: Kind) => {
    setKind(next);
    setEditor(undefined);
    setSearch("");
    setUnfolded(false);
  };
  const change = async (work: () => Promise<unknown>) => {
    if (!(await action.run(work))) return;
    setEditor(undefined);
    await rules.reload();
  };

  const isSearch = search.trim() !== "";
  const found = shown.filter(
    (entry) => entry.rule.kind === kind && (!isSearch || matches(entry, search)),
  );
  const waiting = found.filter((entry) => pendingAliases(entry).length > 0);
  const others = found.filter((entry) => pendingAliases(entry).length === 0);
  const folds = kind === "hint" && !isSearch;
  const disabled = folds ? others.filter(({ enabled }) => !enabled) : [];
  const listed = [...waiting, ...others.filter((entry) => !disabled.includes(entry))];

  const row = (entry: Entry) => (
    <WordRow
      key={entry.id}
      entry={entry}
      busy={action.busy}
      editing={editor !== undefined}
      change={(work) => void change(work)}
      edit={() => setEditor({ entry })}
      remove={() => setRemoved(entry)}
    />
  );
  const add = (
    <button
      type="button"
      className="btn primary"
      disabled={action.busy}
      onClick={() => setEditor({})}
    >
      <Plus size={16} aria-hidden="true" />
      {t(`v7.add_${kind}`)}
    </button>
  );

  return (
    <div className="words">
      <InHeading>
        <div className="words-transfer">
          <button
            type="button"
            className="btn"
            disabled={transfer.busy}
            onClick={() => {
              setRefused(undefined);
              void transfer.run(() => call("import_dictionary", {}).then(rules.reload));
            }}
          >
            <Download size={16} aria-hidden="true" />
            {t("v7.import")}
          </button>
          <button
            type="button"
            className="btn"
            disabled={transfer.busy || shown.length === 0}
            onClick={() => {
              setRefused(undefined);
              void transfer.run(() => call("export_dictionary", {}));
            }}
          >
            <Upload size={16} aria-hidden="true" />
            {t("v7.export")}
          </button>
        </div>
      </InHeading>
      <Choice
        label={t("v7.words")}
        options={KINDS.map((id) => ({
          id,
          title: `${t(`v7.tab_${id}`)} ${shown.filter(({ rule }) => rule.kind === id).length}`,
        }))}
        value={kind}
        onChange={open}
      />
      <p className="words-info">
        {t(`v7.info_${kind}`)}
        {kind === "hint" && (
          <>
            {t("v7.betweenSentences")}
            {t("v7.replaceTip")}{" "}
            <button type="button" className="words-link" onClick={() => open("replace")}>
              {t("v7.setRule")}
            </button>
          </>
        )}
      </p>
      <div className="words-bar">
        <div className="words-search">
          <Search size={16} aria-hidden="true" />
          <input
            className="field"
            aria-label={t("v7.dictSearch")}
            placeholder={t("v7.dictSearch")}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
          {search && (
            <IconButton icon={X} label={t("v7.clearSearch")} onClick={() => setSearch("")} />
          )}
        </div>
        {add}
      </div>
      {editor && (
        <Editor
          key={editor.entry?.id ?? ""}
          kind={kind}
          entry={editor.entry}
          action={action}
          change={(work) => void change(work)}
          close={() => setEditor(undefined)}
        />
      )}
      <DamagedWords />
      {action.failed && <p role="alert">{t("v7.failed")}</p>}
      {transfer.failed && (
        <p role="alert">
          {transfer.error === "source_occupied"
            ? t(refused ? "v7.importOccupiedAt" : "v7.importOccupied", { term: refused })
            : t(refused ? "v7.importFailedAt" : "v7.failed", { term: refused })}
        </p>
      )}
      {rules.failed && (
        <button type="button" className="btn" onClick={() => void rules.reload()}>
          {t("consumer.retry")}
        </button>
      )}
      {listed.length > 0 && (
        <section className="group">
          <div>{listed.map(row)}</div>
        </section>
      )}
      {disabled.length > 0 && (
        <section className="group">
          <button
            type="button"
            className="btn ghost words-fold"
            aria-expanded={unfolded}
            onClick={() => setUnfolded(!unfolded)}
          >
            {t("v7.disabledWords")} ({disabled.length})
            <ChevronDown className="dd-arrow" size={15} aria-hidden="true" />
          </button>
          {unfolded && <div>{disabled.map(row)}</div>}
        </section>
      )}
      {found.length === 0 && rules.value && !editor && (
        <section className="nothing">
          <h2>{t(isSearch ? "v7.noResults" : "v7.dictEmpty")}</h2>
          {isSearch && (
            <button type="button" className="btn" onClick={() => setSearch("")}>
              {t("v7.clearSearch")}
            </button>
          )}
        </section>
      )}
      {kind === "hint" && <Learning />}
      {removed && (
        <Confirm
          title={t("v7.removeWord", { term: termOf(removed) })}
          text={t("v7.permanent")}
          yes={t("v7.delete")}
          action={removal}
          work={async () => {
            await call("remove_rule", { id: removed.id, expectedRevision: removed.revision });
            setEditor(undefined);
            await rules.reload();
          }}
          close={() => setRemoved(undefined)}
        />
      )}
    </div>
  );
}
