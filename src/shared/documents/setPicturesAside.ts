const LONG_ADDRESS = 10_000;

/**
 * The markdown lexer overflows its stack on the data URL of a photo. This leaves a short address in its place;
 * `sourceOf` gives the picture back, and any other address as it is.
 */
export function setPicturesAside(text: string): { markdown: string; sourceOf: (href: string) => string } {
  const pictures = new Map<string, string>();
  const markdown = text.replaceAll(/(?<=\]\()data:image\/[^\s)]+/g, (source) => {
    if (source.length < LONG_ADDRESS) return source;
    const short = `tavrin-picture:${pictures.size}`;
    pictures.set(short, source);
    return short;
  });
  return { markdown, sourceOf: (href) => pictures.get(href) ?? href };
}
