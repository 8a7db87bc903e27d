// What a Wayland desktop has to allow: it keeps the dictation key, and may let the program type.

import type { DesktopAccess, KeyKeeper } from "../../bindings";
import { useAction } from "../../controls/hooks";
import { Row } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { keyLabel } from "../../texts/keys";
import { useProduct } from "./product";

const ALLOW_KEY: Record<KeyKeeper, string> = {
  desktop: "v7.desktop.allowKey",
  gnome: "v7.desktop.useF9",
  user: "",
};

interface AskProperties {
  command: "ask_for_desktop_keys" | "ask_to_type";
  title: string;
}

/** The desktop asks in a window of its own, and the button waits for the answer. */
function Ask({ command, title }: AskProperties) {
  const t = useText();
  const { busy, failed, run } = useAction();
  return (
    <>
      <button
        type="button"
        className="btn primary"
        disabled={busy}
        onClick={() => void run(() => call(command, {}))}
      >
        {t(busy ? "v7.desktop.answer" : title)}
      </button>
      {failed && <p role="alert">{t("v7.desktop.refused")}</p>}
    </>
  );
}

export const AllowKey = ({ keeper }: DesktopAccess) => (
  <Ask command="ask_for_desktop_keys" title={ALLOW_KEY[keeper]} />
);
export const AllowTyping = () => <Ask command="ask_to_type" title="v7.desktop.allowTyping" />;

/** For the desktop's own settings, where a key can start it. */
function Command({ command }: DesktopAccess) {
  const t = useText();
  const { failed, run } = useAction();
  return (
    <>
      <code>{command}</code>
      <button
        type="button"
        className="btn"
        onClick={() => void run(() => navigator.clipboard.writeText(command))}
      >
        {t("v7.copy")}
      </button>
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </>
  );
}

function KeyRow(access: DesktopAccess) {
  const t = useText();
  const { bindingLabel } = useProduct().value.shortcuts.record;
  const { keeper } = access;
  if (keeper === "user") {
    return (
      <Row title={t("v7.key")} note={t("v7.desktop.ownKey")}>
        <Command {...access} />
      </Row>
    );
  }
  return (
    <Row title={t("v7.key")} note={t(`v7.desktop.${bindingLabel ? "kept" : "asks"}_${keeper}`)}>
      {bindingLabel ? <kbd>{keyLabel(bindingLabel, t)}</kbd> : <AllowKey {...access} />}
    </Row>
  );
}

function TypingRow({ typing }: DesktopAccess) {
  const t = useText();
  const { busy, run } = useAction();
  return (
    <Row title={t("v7.desktop.typing")} note={t(`v7.desktop.typing_${typing}`)}>
      {typing === "missing" && <AllowTyping />}
      {typing === "allowed" && (
        <button
          type="button"
          className="btn"
          disabled={busy}
          onClick={() => void run(() => call("stop_typing", {}))}
        >
          {t("v7.desktop.takeBack")}
        </button>
      )}
    </Row>
  );
}

/** Rows for a group. */
export function DesktopRows({ access }: { access: DesktopAccess }) {
  return (
    <>
      <KeyRow {...access} />
      <TypingRow {...access} />
    </>
  );
}
