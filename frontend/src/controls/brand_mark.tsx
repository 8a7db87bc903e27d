import mark from "./brand_mark.svg";

export function BrandMark({ size = 39 }: { size?: number }) {
  return (
    <img className="brandMark" src={mark} width={size} height={size} alt="" draggable={false} />
  );
}
