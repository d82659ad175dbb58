/** What word processors and spreadsheets put on the clipboard, made into what the editor understands. */
import type { Editor } from './editorSchema.ts';

const FROM_OFFICE = /urn:schemas-microsoft-com:office|class="?Mso|mso-list:/i;

interface Paste {
  event: ClipboardEvent;
  editor: Pick<Editor, 'pasteHTML' | 'prosemirrorState'>;
  defaultPasteHandler: (options: {
    prioritizeMarkdownOverHTML: boolean;
    plainTextAsMarkdown: boolean;
  }) => boolean | undefined;
}

export function pasteHandler({ event, editor, defaultPasteHandler }: Paste): boolean | undefined {
  const html = event.clipboardData?.getData('text/html') ?? '';
  const text = event.clipboardData?.getData('text/plain') ?? '';
  const isOwn = event.clipboardData?.types.includes('blocknote/html');
  if (!isOwn && !editor.prosemirrorState.selection.$from.parent.type.spec.code) {
    const converted = html ? FROM_OFFICE.test(html) && cleanOfficeHtml(html) : tableOf(text);
    if (converted) {
      editor.pasteHTML(converted);
      return true;
    }
  }
  // A numbered line in formatted text does not make it markdown, nor does a star in plain text.
  return defaultPasteHandler({ prioritizeMarkdownOverHTML: html === '', plainTextAsMarkdown: false });
}

/** Cells as plain text: several lines with the same number of tabs. Lines that all begin with one are indented text. */
function tableOf(text: string): string | undefined {
  const rows = text
    .replace(/\r?\n$/, '')
    .split(/\r?\n/)
    .map((line) => line.split('\t'));
  const width = rows[0]?.length ?? 0;
  const isTable = rows.length > 1 && width > 1 && rows.every((cells) => cells.length === width);
  if (!isTable || rows.every(([first]) => first === '')) return undefined;
  const table = document.createElement('table');
  for (const cells of rows) {
    const row = table.insertRow();
    for (const cell of cells) row.insertCell().textContent = cell;
  }
  return table.outerHTML;
}

function cleanOfficeHtml(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  rebuildLists(body);
  for (const element of body.querySelectorAll<HTMLElement>('[style]')) {
    // Word writes its ordinary black on white out, which a dark window could not show.
    if (/^(black|windowtext|rgb\(0, 0, 0\))$/.test(element.style.color)) element.style.color = '';
    if (/^(white|rgb\(255, 255, 255\))$/.test(element.style.backgroundColor)) element.style.background = '';
  }
  // Pictures are named by a temporary file, which a page cannot read.
  for (const unusable of body.querySelectorAll('style, img[src^="file:"]')) unusable.remove();
  for (const title of body.querySelectorAll('p.MsoTitle')) {
    const heading = body.ownerDocument.createElement('h1');
    heading.append(...title.childNodes);
    title.replaceWith(heading);
  }
  return body.innerHTML;
}

/** Word has no lists: each item is a paragraph that names its level and begins with its bullet as text. */
function rebuildLists(body: HTMLElement): void {
  let open: Element[] = [];
  for (const paragraph of body.querySelectorAll('p[style*="mso-list"]')) {
    const level = Number(/mso-list:\s*l\d+\s+level(\d+)/.exec(paragraph.getAttribute('style') ?? '')?.[1]);
    if (!level) continue;
    const marker = paragraph.querySelector('[style*="mso-list:Ignore" i], [style*="mso-list: Ignore" i]');
    const tag = /^\(?\w+(\.\w+)*[.)]/.test(marker?.textContent.trim() ?? '') ? 'ol' : 'ul';
    marker?.remove();

    if (paragraph.previousElementSibling !== open[0]) open = [];
    open = open.slice(0, level);
    if (open.length === level && open.at(-1)?.localName !== tag) open.pop();
    if (open.length < level) {
      const list = body.ownerDocument.createElement(tag);
      const parent = open.at(-1)?.lastElementChild;
      if (parent) parent.append(list);
      else paragraph.before(list);
      open.push(list);
    }
    const item = body.ownerDocument.createElement('li');
    item.append(...paragraph.childNodes);
    open.at(-1)?.append(item);
    paragraph.remove();
  }
}
