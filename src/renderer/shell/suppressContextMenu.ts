/** The browser's own menu offers its search and its tools, so it never opens. Returns what undoes it. */
export function suppressContextMenu(page: Document): () => void {
  const refuse = (event: MouseEvent) => event.preventDefault();
  // On the window, which hears last: Tavrin's own menus leave a click alone that was refused before.
  page.defaultView?.addEventListener('contextmenu', refuse);
  return () => page.defaultView?.removeEventListener('contextmenu', refuse);
}
