import type { BridgeSetup } from './bridgeScripts.ts';

/**
 * The bridge's end next to the main process. It runs before the page in a world of its own, where the
 * page can reach neither it nor the binding, and passes texts between the two.
 *
 * Its source text is what runs: it must not use anything from outside its own body.
 */
export function startRelay({ binding, handshake, windowChannels }: BridgeSetup): void {
  if (window !== window.top) return;
  const world = globalThis as unknown as Record<string, unknown>;
  const post = world[binding] as (text: string) => void;
  const tell = (channel: string, payload: unknown) => post(JSON.stringify([[channel, payload]]));
  const files = new Map<number, File>();

  function connect(event: Event) {
    // An element that stands in no document: only the two ends of the bridge know it.
    const link = (event as MouseEvent).relatedTarget as HTMLElement;
    link.addEventListener('send', (message) => post((message as CustomEvent<string>).detail));
    link.addEventListener('file', (message) => {
      const { id, file } = (message as CustomEvent<{ id: number; file: File }>).detail;
      files.set(id, file);
      tell(windowChannels.filePath, { id });
    });
    world.deliver = (messages: string) => {
      link.dispatchEvent(new CustomEvent('receive', { detail: messages }));
    };
  }
  window.addEventListener(handshake, connect, { once: true, capture: true });

  world.takeFile = (id: number) => {
    const file = files.get(id);
    files.delete(id);
    return file;
  };

  world.setThemeColour = (colour: string) => {
    const meta = document.querySelector<HTMLMetaElement>('meta[name=theme-color]');
    const element = meta ?? document.head.appendChild(document.createElement('meta'));
    element.name = 'theme-color';
    element.content = colour;
  };

  /** A link that leads out of the window must not open a second one, not even for a moment. */
  function catchLink(event: MouseEvent) {
    if (event.defaultPrevented || event.button === 2) return;
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute('download')) return;
    const wantsWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      !['', '_self', '_top', '_parent'].includes(link.target);
    const isPage = ['http:', 'https:', 'blob:', 'javascript:'].includes(link.protocol);
    if (isPage && !wantsWindow) return;
    event.preventDefault();
    tell(windowChannels.openElsewhere, link.href);
  }
  window.addEventListener('click', catchLink);
  window.addEventListener('auxclick', catchLink);

  // A file dropped beside the places for files would take the page's place.
  function refuseDrop(event: DragEvent) {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  }
  window.addEventListener('dragover', refuseDrop);
  window.addEventListener('drop', refuseDrop);

  let settled: ReturnType<typeof setTimeout> | undefined;
  window.addEventListener('resize', () => {
    clearTimeout(settled);
    settled = setTimeout(() => tell(windowChannels.resized, [outerWidth, outerHeight]), 200);
  });
}
