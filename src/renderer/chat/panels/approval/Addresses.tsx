const NAMED = /^(?<name>[^<>]*[^<>\s])\s*<(?<address>[^<>\s]+@[^<>\s]+)>$/;

/** Every recipient in full and on a line of its own. A text that is no list of addresses stays as it is. */
export function Addresses({ text }: { text: string }) {
  const parts = text.split(/,\s+/);
  if (!parts.every((part) => part.includes('@'))) {
    return <span className="wrap-anywhere whitespace-pre-wrap">{text}</span>;
  }
  return parts.map((part, index) => {
    const { name, address = part } = NAMED.exec(part)?.groups ?? {};
    return (
      // The recipients of one message keep their places.
      // eslint-disable-next-line react/no-array-index-key
      <span key={index} className="block wrap-anywhere">
        {name && <b>{name}</b>} {address}
      </span>
    );
  });
}
