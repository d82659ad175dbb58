/** A mail's frame runs no script of its own. What it needs is done from outside, here. */
import { IMAGE_URL } from '#shared/email/sanitizedHtml.ts';

const LOAD_AHEAD = '200px 0px';
const HELD = 'data-tavrin-src';

interface Host {
  openLink(url: string): void;
  imageFailed(): void;
  measured(height: number): void;
}

/** Its nodes belong to another window, so `instanceof` knows none of them. */
const closest = ({ target }: Event, selector: string) =>
  (target as Partial<Element> | null)?.closest?.(selector) ?? null;

/** Answers what detaches it all. */
export function watchEmailDocument(mail: Document, host: Host): () => void {
  const attached = new AbortController();
  const on = <Type extends keyof DocumentEventMap>(
    type: Type,
    listener: (event: DocumentEventMap[Type]) => void,
  ) => mail.addEventListener(type, listener, { capture: true, signal: attached.signal });

  const root = mail.documentElement;
  const measure = () => host.measured(Math.ceil(root.scrollHeight));
  let nextFrame = 0;
  function measureSoon() {
    nextFrame ||= requestAnimationFrame(() => {
      nextFrame = 0;
      measure();
    });
  }

  function followLink(event: MouseEvent) {
    const link = closest(event, 'a');
    if (!link) return;
    event.preventDefault();
    event.stopPropagation();
    const url = link.getAttribute('href');
    // The right button arrives as an `auxclick` too.
    if (url && event.button <= 1) host.openLink(url);
  }
  on('click', followLink);
  on('auxclick', followLink);
  on('submit', (event) => event.preventDefault());
  on('load', measureSoon);
  on('error', (event) => {
    const image = closest(event, `img[${HELD}][src]`);
    if (!image) return;
    image.removeAttribute('src');
    host.imageFailed();
  });

  const inView = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        if (!isIntersecting) continue;
        inView.unobserve(target);
        const url = target.getAttribute(HELD) ?? '';
        if (IMAGE_URL.test(url)) target.setAttribute('src', url);
      }
    },
    { rootMargin: LOAD_AHEAD },
  );
  for (const image of mail.querySelectorAll(`img[${HELD}]:not([src])`)) inView.observe(image);

  let frame = { width: root.clientWidth, height: root.clientHeight };
  const sizes = new ResizeObserver(() => {
    const before = frame;
    frame = { width: root.clientWidth, height: root.clientHeight };
    // A mail that sizes itself by its frame would otherwise grow with each measure, without end.
    if (frame.height === before.height || frame.width !== before.width) measureSoon();
  });
  sizes.observe(mail.body);
  measure();

  return () => {
    attached.abort();
    inView.disconnect();
    sizes.disconnect();
    cancelAnimationFrame(nextFrame);
  };
}
