/** The find bar itself, which holds what is searched for. */
export const FIND_BAR_CLASS = 'find-bar-container';

/** Parents whose text is not shown as text, or would be lost if elements stood in it. */
const NOT_TEXT = `.${FIND_BAR_CLASS} *, .${FIND_BAR_CLASS}, script, style, textarea, select *, svg *`;

/** The texts of the page in their order, hidden ones as well. */
export function pageTexts({ editable }: { editable: boolean }): Text[] {
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    const parent = text.parentElement;
    if (!parent || parent.matches(NOT_TEXT)) continue;
    if (parent instanceof HTMLElement && parent.isContentEditable === editable) texts.push(text);
  }
  return texts;
}
