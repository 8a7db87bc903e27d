import { Confirm } from "../../controls/dialog";
import { useAction } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";

interface Properties {
  /** The dictation, and its report if that is known by its own name. */
  of: { id: string; revision: string; reportId?: string | null };
  removed(): void;
  close(): void;
}

/** Asks before a report goes from the inbox of the makers' team. */
export function DeleteReport({
  of: { id, revision, reportId = null },
  removed,
  close,
}: Properties) {
  const t = useText();
  const remove = useAction();
  return (
    <Confirm
      title={t("v7.removeReport")}
      text={t("v7.keepLocal")}
      yes={t("v7.delete")}
      action={remove}
      work={() => call("delete_recognition_report", { id, revision, reportId }).then(removed)}
      close={close}
    />
  );
}
