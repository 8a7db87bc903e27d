// What is known of the product, for all views of the main window.

import {
  createContext,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
  type ReactNode,
} from "react";

import type { Snapshot } from "../../bindings";
import type { Loaded } from "../../controls/hooks";
import { watchProduct, type Watcher } from "../../core/watcher";

type Product = Loaded<Snapshot>;
const Context = createContext<Product | null>(null);

export function ProductProvider({ children }: { children: ReactNode }) {
  const [value, setValue] = useState<Snapshot>();
  const [failed, setFailed] = useState(false);
  const watcher = useRef<Watcher>();
  useEffect(() => {
    const started = watchProduct({
      onCapture: () => {},
      onSnapshot: (snapshot) => {
        setFailed(false);
        setValue(snapshot);
      },
      onFailure: () => setFailed(true),
    });
    watcher.current = started;
    return () => started.dispose();
  }, []);
  const reload = useCallback(async () => {
    setFailed(false);
    await watcher.current?.refresh();
  }, []);
  return <Context.Provider value={{ value, failed, reload }}>{children}</Context.Provider>;
}

/** For the frame, which also stands while nothing is known. */
export const usePossibleProduct = () => useContext(Context)!;

/** For the views: the frame shows them once the product is known. */
export function useProduct(): Product & { value: Snapshot } {
  const { value, ...rest } = usePossibleProduct();
  return { value: value!, ...rest };
}

const AT_REST = ["idle", "manual", "proposal", "retained"];

/** No dictation is under way. */
export const isAtRest = ({ capture }: Snapshot) => AT_REST.includes(capture?.phase ?? "idle");
