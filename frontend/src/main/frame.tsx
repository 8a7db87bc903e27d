// The side bar, and the section that the address names.

import { ArrowLeft, CircleArrowUp, Menu, PanelLeft } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState, type PointerEvent } from "react";

import { BrandMark } from "../controls/brand_mark";
import { IconButton } from "../controls/icon_button";
import { useText } from "../texts";
import mascot from "./mascot.svg";
import { SECTIONS } from "./sections";
import { leadTo } from "./shared/address";
import { HeadingPlace } from "./shared/heading";
import { usePossibleProduct } from "./shared/product";
import { useUpdates } from "./shared/updates";
import { TitleBar } from "./title_bar";
import "./frame.css";

/** Where only its icon shows, a link's name appears under the pointer. */
function nameWhereHidden({ currentTarget: link }: PointerEvent<HTMLElement>) {
  link.title = link.querySelector("span")!.offsetWidth > 0 ? "" : link.ariaLabel!;
}

function Links({ atFoot, current, chosen }: { atFoot: boolean; current: string; chosen(): void }) {
  const t = useText();
  const { view, models } = useUpdates();
  const isNew = view?.unread && view.installedNotes.length > 0;
  return SECTIONS.filter((section) => !!section.atFoot === atFoot).map(
    ({ name, title, icon: Icon }) => (
      <a
        key={name}
        href={`#${name}`}
        className="navitem"
        aria-label={t(title)}
        onPointerEnter={nameWhereHidden}
        aria-current={name === current ? "page" : undefined}
        draggable={false}
        onClick={chosen}
      >
        <Icon size={20} aria-hidden="true" />
        <span>{t(title)}</span>
        {name === "help" && (isNew || (models && models.phase !== "downloading")) && (
          <i className="mark" />
        )}
      </a>
    ),
  );
}

/** There is a newer version. */
function Update({ chosen }: { chosen(): void }) {
  const t = useText();
  const { view, show } = useUpdates();
  if (!view?.version) return null;
  const title = `${t("v7.updNav")} · ${view.version}`;
  return (
    <button
      type="button"
      className="navitem"
      aria-label={title}
      onPointerEnter={nameWhereHidden}
      onClick={() => {
        chosen();
        show("release");
      }}
    >
      <CircleArrowUp size={20} aria-hidden="true" />
      <span>{title}</span>
    </button>
  );
}

function Unavailable({ retry }: { retry(): void }) {
  const t = useText();
  return (
    <div role="alert">
      <p>{t("consumer.unavailable")}</p>
      <button type="button" className="btn" onClick={retry}>
        {t("consumer.retry")}
      </button>
    </div>
  );
}

interface Properties {
  /** Of the section, as the address has it, and what follows it there. */
  name: string;
  path: string[];
}

export function Frame({ name, path }: Properties) {
  const t = useText();
  const known = SECTIONS.find((one) => one.name === name);
  const section = known ?? SECTIONS[0];
  const { value: product, reload } = usePossibleProduct();
  const [folded, setFolded] = useState(false);
  // In a narrow window the side bar lies over the page, when it is asked for.
  const [menu, setMenu] = useState(false);
  const [headingPlace, setHeadingPlace] = useState<HTMLElement | null>(null);
  const side = useRef<HTMLElement>(null);
  const work = useRef<HTMLElement>(null);
  const menuButton = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (product && !known) leadTo(`#${SECTIONS[0].name}`);
  }, [product, known]);
  useLayoutEffect(() => {
    setMenu(false);
    work.current!.scrollTop = 0;
    work.current!.focus({ preventScroll: true });
  }, [section]);
  useEffect(() => {
    if (!menu) return;
    side.current!.querySelector("a")!.focus();
    const pressed = ({ key }: KeyboardEvent) => key === "Escape" && leaveMenu();
    document.addEventListener("keydown", pressed);
    return () => document.removeEventListener("keydown", pressed);
  }, [menu]);
  // Also when it is the section that is shown already.
  function chosen() {
    setMenu(false);
    work.current!.focus({ preventScroll: true });
  }
  function leaveMenu() {
    setMenu(false);
    requestAnimationFrame(() => menuButton.current?.querySelector("button")?.focus());
  }

  const View = section.view;
  return (
    <div className="window" data-folded={folded} data-menu={menu}>
      <aside ref={side} className="aside">
        <div className="brand">
          <BrandMark size={37} />
          <img className="mascot" src={mascot} width={57} height={37} alt="" draggable={false} />
          <span>{t("v7.product")}</span>
        </div>
        <nav aria-label={t("v7.nav")}>
          <Links atFoot={false} current={section.name} chosen={chosen} />
          <div className="asideFoot">
            <Update chosen={chosen} />
            <Links atFoot current={section.name} chosen={chosen} />
          </div>
        </nav>
      </aside>
      {menu && (
        <button type="button" className="backdrop" aria-label={t("v7.fold")} onClick={leaveMenu} />
      )}
      <div className="workspace">
        <TitleBar>
          <IconButton
            className="foldbtn"
            icon={PanelLeft}
            label={t(folded ? "v7.expand" : "v7.fold")}
            onClick={() => setFolded(!folded)}
          />
        </TitleBar>
        <main
          ref={work}
          className="scroll"
          tabIndex={-1}
          onScroll={({ currentTarget }) =>
            currentTarget.toggleAttribute("data-scrolled", currentTarget.scrollTop > 0)
          }
        >
          <div className="workspace-page" data-section={section.name}>
            <header className="heading">
              <div ref={menuButton} className="menubtn">
                <IconButton
                  icon={Menu}
                  size={20}
                  label={t(menu ? "v7.fold" : "v7.expand")}
                  aria-expanded={menu}
                  onClick={() => setMenu(true)}
                />
              </div>
              <h1>{t(section.title)}</h1>
              <div ref={setHeadingPlace} className="heading-place" />
            </header>
            <HeadingPlace.Provider value={headingPlace}>
              {product?.onboardingComplete === false && (
                <a className="btn to-setup" href="#setup">
                  <ArrowLeft size={16} aria-hidden="true" />
                  {t("v7.backToSetup")}
                </a>
              )}
              {product ? (
                <View path={known ? path : []} />
              ) : (
                <Unavailable retry={() => void reload()} />
              )}
            </HeadingPlace.Provider>
          </div>
        </main>
      </div>
    </div>
  );
}
