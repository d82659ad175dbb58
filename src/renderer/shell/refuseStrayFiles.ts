/** Where nothing takes a dragged file, the pointer says so, and letting go does nothing. Returns what undoes it. */
export function refuseStrayFiles(page: Document): () => void {
  const refuse = (event: DragEvent) => {
    // Whatever takes it has said so before the window hears of it.
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  const listening = new AbortController();
  for (const type of ['dragover', 'drop'] as const)
    page.defaultView?.addEventListener(type, refuse, { signal: listening.signal });
  return () => listening.abort();
}
