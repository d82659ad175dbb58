/** What opens over the page and takes the focus for a while. */
const OVER_THE_PAGE = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"], search';

let last: HTMLElement | null = null;

/** Remembers which control of the page had the focus last. The returned function stops that. */
export function followPageFocus(): () => void {
  const remember = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement && !target.closest(OVER_THE_PAGE)) last = target;
  };
  document.addEventListener('focusin', remember);
  return () => document.removeEventListener('focusin', remember);
}

/** When something over the page has closed: the owner goes on where they were, unless the focus is taken. */
export function returnToPage(event?: Event): void {
  event?.preventDefault();
  const isTaken = document.activeElement !== null && document.activeElement !== document.body;
  if (!isTaken && last?.isConnected) last.focus();
}

const isField = (element: Element | null): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

/**
 * Whether the owner is writing. What has loaded late then leaves the focus where it is: the words would end up in
 * another field, and Enter would send them there.
 */
export function isWriting(): boolean {
  const { activeElement: element } = document;
  const text = isField(element)
    ? element.value
    : element?.matches('[contenteditable=true]') && element.textContent;
  return !!text && text.trim() !== '';
}

/** The next Tab leads to the first control inside. Nothing has the focus until then, so a screen may still take it. */
export function startTabAt(element: HTMLElement): void {
  element.tabIndex = -1;
  element.focus({ preventScroll: true });
  element.blur();
  element.removeAttribute('tabindex');
  // A dialog that led here closes a moment later.
  last = null;
}
