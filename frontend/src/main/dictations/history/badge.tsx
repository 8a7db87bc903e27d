// The picture of the program that a text went to, or a drawn one where it has none.

import { FileText, Globe, Mail, Send, StickyNote, type LucideIcon } from "lucide-react";
import { useState } from "react";

import { BrandMark } from "../../../controls/brand_mark";

const SIZE = 34;
const DRAWN: Record<string, [colour: string, sign: string | LucideIcon]> = {
  "Microsoft Excel": ["#138052", "X"],
  "Microsoft PowerPoint": ["#cc4e29", "P"],
  "Microsoft Word": ["#2b5fb8", "W"],
  Word: ["#2b5fb8", "W"],
  "Visual Studio Code": ["#1182ce", "<>"],
  "Microsoft Edge": ["#138aab", "e"],
  Firefox: ["#dc5927", "F"],
  WhatsApp: ["#169b56", "W"],
  Slack: ["#65346d", "S"],
  "Notepad++": ["#368335", "N+"],
  Telegram: ["#1f8ac4", Send],
  Chrome: ["#3a76d8", Globe],
  "Google Chrome": ["#3a76d8", Globe],
  Outlook: ["#1567b3", Mail],
  Заметки: ["#a8780a", StickyNote],
};

export function Badge({
  program,
  picture,
}: {
  program: string | null;
  picture: string | undefined;
}) {
  const [broken, setBroken] = useState(false);
  if (picture && !broken)
    return (
      <img
        src={`data:image/png;base64,${picture}`}
        width={SIZE}
        height={SIZE}
        alt=""
        draggable={false}
        onError={() => setBroken(true)}
      />
    );
  if (program === "Quillvox") return <BrandMark size={SIZE} />;
  const drawn = program && DRAWN[program];
  if (!drawn) return <FileText className="entry-badge" size={SIZE} aria-hidden="true" />;
  const [background, Sign] = drawn;
  return (
    <span className="program" style={{ background }} aria-hidden="true">
      {typeof Sign === "string" ? Sign : <Sign size={19} />}
    </span>
  );
}
