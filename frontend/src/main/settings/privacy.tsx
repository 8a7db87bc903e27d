// What leaves this computer, and only because the user wants it to.

import type { ReactNode } from "react";

import { Group, Row } from "../../controls/rows";
import { useText } from "../../texts";
import { Consents } from "../shared/consents";
import { useProduct } from "../shared/product";
import type { useAllRecordings } from "../shared/retention";
import { SentReports } from "./sent_reports";

interface Properties {
  recordings: ReturnType<typeof useAllRecordings>;
  children: ReactNode;
}

export function Privacy({ recordings, children }: Properties) {
  const t = useText();
  const { access } = useProduct().value;
  return (
    <Group title={t("v7.dataPrivacyTitle")}>
      <Row title={t("v7.networkDataTitle")} note={t("v7.networkDataNote")} />
      {access && <SentReports isSignedIn={access.mode !== "signed_out"} />}
      <Consents recordings={recordings} />
      {children}
    </Group>
  );
}
