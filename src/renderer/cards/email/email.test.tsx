import { describe, expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { EmailFrame, INBOX_ORIGINAL_FRAME_HEIGHT } from './EmailFrame.tsx';
import {
  EMAIL_FOLD_CHARS,
  EMAIL_FOLD_LINES,
  EMAIL_LINKIFY_MAX_CHARS,
  emailTextParagraphs,
  foldEmailText,
} from './emailText.ts';
import { EmailTextFold } from './EmailTextFold.tsx';

const lines = (count: number) => 'a\n'.repeat(count).trimEnd();
const word = (length: number) => 'w'.repeat(length);

describe('plain text', () => {
  it.each([
    ['just fits', `${lines(EMAIL_FOLD_LINES)}\n\n `, lines(EMAIL_FOLD_LINES), false],
    ['a line more', lines(EMAIL_FOLD_LINES + 1), lines(EMAIL_FOLD_LINES), true],
    ['a late gap', `${word(EMAIL_FOLD_CHARS - 9)} ${word(20)}`, word(EMAIL_FOLD_CHARS - 9), true],
    ['an early gap', `a ${word(EMAIL_FOLD_CHARS)}`, `a ${word(EMAIL_FOLD_CHARS - 2)}`, true],
  ])('folds: %s', (_, text, head, folded) => expect(foldEmailText(text)).toEqual({ head, folded }));

  it('links only web and mail addresses, and only so far', () => {
    const text =
      'See (HTTPS://a.example/x?y=1).\r\n \r\nAsk ana@mill.example, not javascript:x or file:///a.md';
    expect(emailTextParagraphs(text)).toEqual([
      [
        { text: 'See (' },
        { text: 'HTTPS://a.example/x?y=1', url: 'HTTPS://a.example/x?y=1' },
        { text: ').' },
      ],
      [
        { text: 'Ask ' },
        { text: 'ana@mill.example', url: 'mailto:ana@mill.example' },
        { text: ', not javascript:x or file:///a.md' },
      ],
    ]);
    expect(emailTextParagraphs(word(EMAIL_LINKIFY_MAX_CHARS) + text).at(-1)).toEqual([{ text }]);
  });

  it('unfolds, and hands a link to its host', async () => {
    const open = vi.fn<(url: string) => void>();
    const screen = await render(
      <EmailTextFold text={`${lines(20)}\nhttps://a.example/`} onOpenLink={open} />,
    );
    await expect.element(screen.getByRole('link')).not.toBeInTheDocument();
    await screen.getByRole('button', { name: 'Show full email' }).click();
    await screen.getByRole('link').click({ button: 'middle' });
    await screen.getByRole('link').click();
    expect(open.mock.calls).toEqual([['https://a.example/']]);
  });
});

describe('the frame', () => {
  const host = { onOpenLink: vi.fn<(url: string) => void>(), onImageFailed: vi.fn<() => void>() };
  const framed = (html: string) => (
    <EmailFrame document={`<!doctype html><body style="margin:0">${html}`} title="Email" {...host} />
  );
  const block = (height: string) => `<div style="height:${height}"></div>`;
  const frame = () => document.querySelector('iframe')!;
  const height = () => frame().style.height;
  const frames = async (count: number) => {
    for (let left = count; left > 0; left--) await new Promise(requestAnimationFrame);
  };

  it('is as tall as its mail, folded when that is long, and not driven on by a mail that follows its height', async () => {
    const screen = await render(framed(block('900px')));
    await expect.poll(height).toBe(`${INBOX_ORIGINAL_FRAME_HEIGHT}px`);
    await screen.getByRole('button', { name: 'Show full email' }).click();
    await expect.poll(height).toBe('900px');
    await screen.rerender(framed(block('200px')));
    await expect.poll(height).toBe('200px');

    await screen.rerender(framed(block('calc(100vh + 9px)')));
    await expect.poll(() => frame().contentDocument?.body.innerHTML).toContain('calc');
    await frames(30);
    expect(Number.parseInt(height())).toBeLessThan(260);
  });

  it('runs nothing even of an uncleaned document, and loads only its own images, when they come into view', async () => {
    const image = (id: string, url: string) =>
      `<img id="${id}" width="9" height="9" data-tavrin-src="${url}">`;
    const own = `tavrin-email-image://image/${word(16)}/${word(16)}`;
    await render(
      framed(`<script>parent.document.body.dataset.ran = 1</script><a href="https://a.example/"><b>Go</b></a>
        ${image('foreign', '/favicon.ico')}${image('short', own.slice(0, -1))}${image('near', own)}
        ${block('5000px')}${image('far', own)}`),
    );
    // Nothing answers that scheme here, so each image that is tried fails.
    await expect.poll(() => host.onImageFailed).toHaveBeenCalled();
    await frames(10);
    const mail = frame().contentDocument!;
    expect(host.onImageFailed).toHaveBeenCalledOnce();
    expect(mail.querySelector('img[src]')).toBeNull();
    expect(document.body.dataset.ran).toBeUndefined();

    for (const [type, button] of [
      ['click', 0],
      ['auxclick', 1],
      ['auxclick', 2],
    ] as const) {
      const event = new MouseEvent(type, { button, bubbles: true, cancelable: true });
      expect(mail.querySelector('b')?.dispatchEvent(event)).toBe(false);
    }
    expect(host.onOpenLink.mock.calls).toEqual([['https://a.example/'], ['https://a.example/']]);
  });
});
