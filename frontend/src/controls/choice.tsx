import type { LucideIcon } from "lucide-react";

interface Properties<Id extends string> {
  label: string;
  options: { id: Id; title: string; icon?: LucideIcon }[];
  value: string | undefined;
  onChange(id: NoInfer<Id>): void;
  disabled?: boolean;
}

/** A few buttons side by side, of which one is pressed. */
export function Choice<Id extends string>({
  label,
  options,
  value,
  onChange,
  disabled,
}: Properties<Id>) {
  return (
    <div role="group" aria-label={label} className="choice">
      {options.map(({ id, title, icon: Icon }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === value}
          disabled={disabled}
          onClick={() => id !== value && onChange(id)}
        >
          {Icon && <Icon size={16} aria-hidden="true" />}
          {title}
        </button>
      ))}
    </div>
  );
}
