/** Leaves the browser's own menu to places where text is edited. Returns what undoes it. */
export function suppressContextMenu(page: Document): () => void {
  const onContextMenu = (event: MouseEvent) => {
    const { target } = event;
    const edits =
      target instanceof HTMLInputElement ||
      target instanceof HTMLTextAreaElement ||
      (target instanceof HTMLElement && target.isContentEditable);
    if (!edits) event.preventDefault();
  };
  page.addEventListener('contextmenu', onContextMenu);
  return () => page.removeEventListener('contextmenu', onContextMenu);
}
