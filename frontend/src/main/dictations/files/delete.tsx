import type { FileEntry } from "../../../bindings";
import { Confirm } from "../../../controls/dialog";
import { useAction } from "../../../controls/hooks";
import { call } from "../../../core/bridge";
import { useText } from "../../../texts";

interface Properties {
  entry: FileEntry;
  deleted?(): void;
  close(): void;
}

export function DeleteFile({ entry: { id }, deleted, close }: Properties) {
  const t = useText();
  return (
    <Confirm
      title={t("v7.deleteFile")}
      text={t("v7.originalStays")}
      yes={t("v7.delete")}
      action={useAction()}
      work={() => call("delete_history_entry", { id }).then(deleted)}
      close={close}
    />
  );
}
