import type { BridgeSetup } from './bridgeScripts.ts';

/**
 * Keeps the browser's own shortcuts, and the address that it shows for a link, out of the window. It runs
 * beside the relay, in frames as well.
 *
 * Its source text is what runs: it must not use anything from outside its own body.
 */
export function hideBrowser({ developerTools, values }: BridgeSetup): void {
  const isMac = values.platform === 'darwin';

  /** The letter, also on a keyboard that writes another alphabet. */
  const nameOf = ({ key, code }: KeyboardEvent) =>
    key.length === 1 && key > '~' && code.startsWith('Key') ? code.slice(3).toLowerCase() : key.toLowerCase();

  function isBrowsers(event: KeyboardEvent): boolean {
    const { altKey, shiftKey, target } = event;
    const name = nameOf(event);
    const isHeld = isMac ? event.metaKey : event.ctrlKey;
    const inspects = name === 'f12' || (isHeld && (shiftKey || (isMac && altKey)) && /^[cij]$/.test(name));
    const reloads = name === 'f5' || (isHeld && name === 'r');
    if (inspects || reloads) return !developerTools;
    if (/^(f[13467]|browser\w+)$/.test(name)) return !(altKey && name === 'f4');
    if (name === 'escape') return shiftKey;
    // With both held, keyboards write their rarer characters.
    if (altKey) return !isMac && !isHeld && /^(home|[a-z])$/.test(name);
    if (!isHeld) return false;
    if (name === 'delete' || name === 'backspace') return shiftKey;
    if (/^[vz]$/.test(name)) return false;
    if (shiftKey) return /^[a-z]$/.test(name);
    const formats = /^[biu]$/.test(name) && target instanceof HTMLElement && target.isContentEditable;
    const isSystems = isMac && /^[hmq]$/.test(name);
    return /^[a-z]$/.test(name) && !/^[acxy]$/.test(name) && !formats && !isSystems;
  }

  /** Only after the page has had the key: editors and menus leave one alone that was refused before. */
  function refuseKey(event: KeyboardEvent) {
    if (!isBrowsers(event)) return;
    const done = new AbortController();
    for (const node of event.composedPath()) {
      const refuseAtEnd = (heard: Event) => {
        if (heard === event && (node === window || event.cancelBubble)) event.preventDefault();
      };
      if (node !== window)
        node.addEventListener('keydown', refuseAtEnd, { signal: done.signal, capture: true });
      node.addEventListener('keydown', refuseAtEnd, { signal: done.signal });
    }
    setTimeout(() => done.abort());
  }
  window.addEventListener('keydown', refuseKey, true);

  /** The browser shows the address of a link that is pointed at or has the focus, unless it has none just then. */
  const hidden = new Map<HTMLAnchorElement, () => void>();
  const linkAt = (node: EventTarget | null) => (node instanceof Element ? node.closest('a') : null);

  function hideAddress(link: HTMLAnchorElement | null) {
    const href = link?.getAttribute('href');
    if (!link || typeof href !== 'string' || link.origin !== location.origin || link.isContentEditable)
      return;
    hidden.get(link)?.();
    // It stays a link for the keyboard and for screen readers.
    const added = Object.entries({ tabindex: '0', role: 'link' }).filter(
      ([name]) => !link.hasAttribute(name),
    );
    for (const [name, value] of added) link.setAttribute(name, value);
    link.removeAttribute('href');
    hidden.set(link, () => {
      hidden.delete(link);
      if (!link.hasAttribute('href')) link.setAttribute('href', href);
      for (const [name] of added) link.removeAttribute(name);
    });
  }

  let pointedAt: HTMLAnchorElement | null = null;
  function hideAddresses() {
    const links = [pointedAt, linkAt(document.activeElement)];
    for (const [link, restore] of hidden) if (!links.includes(link)) restore();
    links.forEach(hideAddress);
  }
  function followPointer({ target }: Event) {
    pointedAt = linkAt(target);
    hideAddresses();
  }
  /** Whoever follows a link finds it whole. */
  function lendAddresses(event: Event) {
    if (hidden.size === 0 || (event instanceof KeyboardEvent && event.key !== 'Enter')) return;
    for (const restore of hidden.values()) restore();
    setTimeout(hideAddresses);
  }
  window.addEventListener('pointerover', followPointer, true);
  window.addEventListener('focusin', hideAddresses, true);
  for (const type of ['click', 'auxclick', 'keydown']) window.addEventListener(type, lendAddresses, true);
}
