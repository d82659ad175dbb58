import { renderAsync } from 'docx-preview';
import DOMPurify from 'dompurify';
import { isSafeLink } from '#shared/externalUrl.ts';

/** In place of what the libraries say about archives. */
const UNREADABLE =
  'This file is damaged, incomplete or no Word file: save or download it again and import the new copy.';

/** The pages of a Word file and their styles, cleaned before anything of them is in the window. */
export async function renderDocx(bytes: ArrayBuffer): Promise<{ pages: HTMLElement; styles: HTMLElement[] }> {
  const [pages, head] = [document.createElement('div'), document.createElement('div')];
  // The window's policy refuses pictures at blob addresses, and an embedded page would become a frame.
  try {
    await renderAsync(bytes, pages, head, { useBase64URL: true, renderAltChunks: false });
  } catch (cause) {
    throw new Error(UNREADABLE, { cause });
  }
  sanitizeRenderedDocx(pages);
  return { pages, styles: [...head.querySelectorAll('style')] };
}

export function sanitizeRenderedDocx(container: HTMLElement): void {
  DOMPurify.sanitize(container, {
    IN_PLACE: true,
    FORBID_TAGS: ['form', 'input', 'button', 'select', 'textarea'],
  });
  for (const link of container.querySelectorAll('a[href]')) {
    const address = link.getAttribute('href')?.trim() ?? '';
    if (address.startsWith('#')) continue;
    if (isSafeLink(address)) {
      link.setAttribute('target', '_blank');
      link.setAttribute('rel', 'noopener noreferrer');
    } else {
      link.removeAttribute('href');
    }
  }
}
