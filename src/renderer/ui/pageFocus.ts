/** What opens over the page and takes the focus for a while. */
const OVER_THE_PAGE = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"], search';

const TEXT_FIELDS = 'textarea, input:not([type=checkbox], [type=radio]), [contenteditable=true]';

let last: HTMLElement | null = null;
/** The field that the owner pressed or typed in last, null after anything else. Undefined: its text has to tell. */
let hand: Element | null | undefined;

/** Remembers which control of the page had the focus last, and where the owner acts. The returned function stops that. */
export function followPageFocus(): () => void {
  const remember = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement)) return;
    if (!target.closest(OVER_THE_PAGE)) last = target;
    if (target !== hand) hand = undefined;
  };
  const act = (event: PointerEvent | KeyboardEvent) => {
    const isKey = event instanceof KeyboardEvent;
    if (isKey && (event.ctrlKey || event.metaKey)) return;
    const field = event.target instanceof Element ? event.target.closest(TEXT_FIELDS) : null;
    // What is sent leaves an empty field.
    hand = isKey && event.key === 'Enter' ? undefined : field;
  };
  document.addEventListener('focusin', remember);
  document.addEventListener('pointerdown', act, true);
  document.addEventListener('keydown', act, true);
  return () => {
    document.removeEventListener('focusin', remember);
    document.removeEventListener('pointerdown', act, true);
    document.removeEventListener('keydown', act, true);
    hand = undefined;
  };
}

/** When something over the page has closed: the owner goes on where they were, unless the focus is taken. */
export function returnToPage(event?: Event): void {
  event?.preventDefault();
  const isTaken = document.activeElement !== null && document.activeElement !== document.body;
  if (isTaken || !last?.isConnected) return;
  last.focus();
  // What was chosen there may be about to open.
  hand = null;
}

/** Whether the owner is writing, and has asked for nothing else since. */
export function isWriting(): boolean {
  const { activeElement: field } = document;
  if (!field?.matches(TEXT_FIELDS)) return false;
  if (hand !== undefined) return hand === field;
  const text = field instanceof HTMLElement && 'value' in field ? field.value : field.textContent;
  return String(text).trim() !== '';
}

/**
 * For whatever takes the focus once it has loaded, or comes by itself. An owner who writes keeps it: their words would
 * end up in another field, and Enter would send them there.
 */
export function offerFocus(element: HTMLElement | null | undefined, options?: FocusOptions): void {
  if (!isWriting()) element?.focus(options);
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
