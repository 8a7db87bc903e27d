// Whether a text was typed letter by letter. What was pasted, dropped or dictated into a field may be
// anything, a password even, and isn't sent to anybody.

import { useRef, useState, type KeyboardEvent, type FormEvent } from "react";

const KEYS: Record<string, string> = {
  Backspace: "deleteContentBackward",
  Delete: "deleteContentForward",
  Enter: "insertLineBreak",
};

export interface Typed {
  /** All of it, since the field was drawn or last empty. */
  isTyped: boolean;
  /** Something came into the field by other ways. */
  hasOther: boolean;
  /** For the field. */
  watch: {
    onKeyDown(event: KeyboardEvent): void;
    onKeyUp(): void;
    onBlur(): void;
    onInput(event: FormEvent<HTMLTextAreaElement>): void;
  };
}

export function useTyped(): Typed {
  const [state, setState] = useState({ isTyped: false, hasOther: false });
  const expected = useRef(""); // by the key that is down
  const forget = () => void (expected.current = "");
  return {
    ...state,
    watch: {
      onKeyDown({ nativeEvent: key }) {
        const isPlain = key.isTrusted && !key.ctrlKey && !key.metaKey && !key.altKey;
        const wanted = key.key.length === 1 ? "insertText" : KEYS[key.key];
        expected.current = (isPlain && wanted) || "";
      },
      onKeyUp: forget,
      onBlur: forget,
      onInput({ currentTarget, nativeEvent }) {
        const input = nativeEvent as InputEvent;
        const isExpected =
          input.isTrusted && !input.isComposing && input.inputType === expected.current;
        const isOne = input.inputType !== "insertText" || input.data?.length === 1;
        const adds = input.inputType.startsWith("insert");
        forget();
        if (currentTarget.value === "") return setState({ isTyped: false, hasOther: false });
        setState((before) => {
          const hasOther = before.hasOther || !isExpected || !isOne;
          return { hasOther, isTyped: !hasOther && (before.isTyped || adds) };
        });
      },
    },
  };
}
