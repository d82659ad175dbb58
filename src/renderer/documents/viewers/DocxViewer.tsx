/*
 * Fetches a Word file, renders it to HTML and shows it in a shadow tree, scaled down to the width
 * at hand. One effect runs the whole chain and owns what must be ended: the request and the size
 * observer. The state only moves from loading to shown or to a failure.
 */
import { useEffect, useRef, useState } from 'react';
import { fetchFile } from './fetchFile.ts';

/**
 * The selectors expect the pages' div directly under the shadow root. With max-content the wrapper
 * is as wide as its widest page, which fitWidth measures.
 */
const PAGE_CSS =
  ':host > div > .docx-wrapper { background: none; padding: 24px 24px 0; min-width: max-content; } :host > div > .docx-wrapper > section.docx { box-shadow: var(--lift-2); }';

/**
 * A transform leaves the layout size as it was, so the container's height is set by hand. An area
 * 600 wide and pages of 800 by 2000 give a scale of 0.75 and a height of 1500px.
 */
function fitWidth(area: HTMLElement, container: HTMLElement, wrapper: HTMLElement) {
  Object.assign(wrapper.style, { margin: '0', transformOrigin: 'top left' });
  const { scrollWidth, scrollHeight } = wrapper;
  // Without a layout there is no width to divide by; the last scale stays.
  if (scrollWidth === 0) return;
  const scale = Math.min(1, area.clientWidth / scrollWidth);
  wrapper.style.transform = scale === 1 ? 'none' : `scale(${scale})`;
  container.style.height = `${scrollHeight * scale}px`;
}

/** The window's address must not follow a link within the file. */
function followAnchor(event: Event) {
  const link = (event.target as Element).closest('a[href^="#"]');
  if (!link) return;
  event.preventDefault();
  // Escaped, because a bookmark's name may hold quotes or backslashes that would break the
  // selector.
  const name = CSS.escape(link.getAttribute('href')?.slice(1) ?? '');
  // Searches from the pages' element, as a search from the document does not reach into a shadow
  // tree.
  (event.currentTarget as Element).querySelector(`[id="${name}"]`)?.scrollIntoView();
}

/** For one address: give it a `key`. */
export function DocxViewer({ url }: { url: string }) {
  const area = useRef<HTMLDivElement>(null);
  const container = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<'loading' | 'shown' | { failure: string }>('loading');

  useEffect(() => {
    const [scroller, host] = [area.current, container.current];
    if (!scroller || !host) return;
    const closed = new AbortController();
    let sizeWatch: ResizeObserver | undefined;
    const show = async () => {
      const bytes = await (await fetchFile(url, closed.signal)).arrayBuffer();
      const { pages, styles } = await (await import('./renderDocx.ts')).renderDocx(bytes);
      if (closed.signal.aborted) return;
      // The file's styles are a stranger's: in a shadow tree they reach nothing of the window, nor the window's them.
      const root = host.shadowRoot ?? host.attachShadow({ mode: 'open' });
      const ownStyle = Object.assign(document.createElement('style'), { textContent: PAGE_CSS });
      // Replaces the whole content, so that a second run of the effect on the same host leaves no
      // older pages behind.
      root.replaceChildren(...styles, ownStyle, pages);
      pages.addEventListener('click', followAnchor);
      const wrapper = pages.querySelector<HTMLElement>('.docx-wrapper') ?? pages;
      // Observing also reports the first size, which makes the first fit. The transform does not
      // change the observed sizes, so a fit does not set off another.
      sizeWatch = new ResizeObserver(() => fitWidth(scroller, host, wrapper));
      for (const watched of [scroller, wrapper]) sizeWatch.observe(watched);
      setState('shown');
    };
    // Closing aborts the request, and that rejection is no failure to show.
    show().catch((error: unknown) => closed.signal.aborted || setState({ failure: String(error) }));
    return () => {
      closed.abort();
      sizeWatch?.disconnect();
    };
  }, [url]);

  if (typeof state === 'object') {
    return (
      <p role="alert" className="m-auto max-w-lg p-8 text-ui text-failed-ink">
        Failed to render document: {state.failure}
      </p>
    );
  }
  return (
    <div
      ref={area}
      role="region"
      aria-label="Word document"
      tabIndex={0}
      className="min-h-0 flex-1 overflow-x-hidden overflow-y-scroll bg-well -outline-offset-2 contain-paint"
    >
      {state === 'loading' && (
        <p
          role="status"
          className="mx-auto mt-6 h-full max-w-3xl bg-white p-16 text-center text-ui text-black"
        >
          Loading document...
        </p>
      )}
      <div ref={container} className="overflow-clip leading-[normal] text-black" />
    </div>
  );
}
