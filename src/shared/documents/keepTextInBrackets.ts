/** Elements whose text the block editor reads; a page's own frame means nothing inside a document. */
const ELEMENTS = new Set(
  `a abbr address article aside audio b big blockquote br button caption center cite code col colgroup dd
  del details dfn div dl dt em embed fieldset figcaption figure font footer form h1 h2 h3 h4 h5 h6 header hgroup
  hr i iframe img input ins kbd label legend li link main mark menu meta nav ol optgroup option p picture pre q
  s samp script search section select small source span strike strong style sub summary sup svg table tbody td
  textarea tfoot th thead time tr track tt u ul var video wbr`.split(/\s+/),
);
const FRAME = new Set(['html', 'head', 'body']);

const MARKUP = /<!--[^]*?-->|<!doctype[^>]*>|<\/?([a-z][a-z0-9-]*)(?:[\s/][^<>]*)?>|</gi;

/**
 * Keeps what only looks like a tag as text: "Dear <customer>" and "List<String>" are words, and a
 * browser's parser would drop them without a trace.
 */
export function keepTextInBrackets(html: string): string {
  return html.replace(MARKUP, (found, name: string | undefined) => {
    if (name === undefined) {
      if (found.startsWith('<!--')) return found;
      return found === '<' ? '&lt;' : '';
    }
    if (FRAME.has(name.toLowerCase())) return '';
    return ELEMENTS.has(name.toLowerCase()) ? found : found.replace('<', '&lt;').replace('>', '&gt;');
  });
}
