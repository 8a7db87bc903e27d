import type { LucideIcon } from "lucide-react";
import type { ButtonHTMLAttributes } from "react";

interface Properties extends ButtonHTMLAttributes<HTMLButtonElement> {
  icon: LucideIcon;
  /** What it does: its tooltip, and what screen readers say. */
  label: string;
  size?: number;
}

export function IconButton({ icon: Icon, label, size = 17, className = "", ...rest }: Properties) {
  return (
    <button
      type="button"
      {...rest}
      title={label}
      aria-label={label}
      className={`iconbtn ${className}`}
    >
      <Icon size={size} aria-hidden="true" />
    </button>
  );
}
