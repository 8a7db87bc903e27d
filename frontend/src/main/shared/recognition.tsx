import { Cloud, Laptop } from "lucide-react";

import { useText } from "../../texts";

/** Where speech is recognised, with a note for each place. So far there is one to choose. */
export function Recognition({ local, online }: { local: string; online: string }) {
  const t = useText();
  return (
    <div role="radiogroup" aria-label={t("v7.recognition")} aria-readonly="true" className="cards">
      <div role="radio" aria-checked="true" className="card">
        <strong>
          <Laptop size={18} aria-hidden="true" />
          {t("v7.localMode")}
        </strong>
        <p>{local}</p>
      </div>
      <div role="radio" aria-checked="false" aria-disabled="true" className="card">
        <strong>
          <Cloud size={18} aria-hidden="true" />
          {t("v7.online")}
          <small className="soon">{t("v7.soon")}</small>
        </strong>
        <p>{online}</p>
      </div>
    </div>
  );
}
