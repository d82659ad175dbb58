/*
 * Turns a `Page` into a complete document and the headers it has to be sent with. The style sheet,
 * with the font embedded, is put together on the first call and then shared by later ones, along
 * with its hash, which the security policy names as the only style allowed. Markup and headers
 * from `renderPage` therefore belong together.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { html, type Html } from './html.ts';

export interface Page {
  status: number;
  title: string;
  body: Html;
}

const mark = `<rect x="6" y="2" width="56" height="60" rx="13" fill="#18392f"/><path d="M30 30h10v20a2 2 0 0 1-2 2h-6a2 2 0 0 1-2-2z" fill="#e8f1ec"/><path d="M2 14h43l9 8-9 8H2a2 2 0 0 1-2-2V16a2 2 0 0 1 2-2z" fill="#fcbb39"/>`;
/**
 * Encoded because the `#` of a colour would otherwise begin the fragment of the address and cut
 * the image off.
 */
const icon = `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64">${mark}</svg>`)}`;

export const logo: Html = {
  markup: `<svg class="mark" viewBox="0 0 64 64" role="img" aria-label="Tavrin">${mark}</svg>`,
};

/** The window's own face, inside the page. The system's face serves where the font is not installed. */
function fontFace(): string {
  try {
    const file = import.meta
      .resolve('@fontsource-variable/hanken-grotesk/files/hanken-grotesk-latin-wght-normal.woff2');
    const font = readFileSync(fileURLToPath(file)).toString('base64');
    return `@font-face{font-family:'Hanken Grotesk Variable';src:url(data:font/woff2;base64,${font});font-weight:100 900}`;
  } catch {
    return '';
  }
}

let style: { text: string; source: string } | undefined;

function pageStyle() {
  if (!style) {
    const text = fontFace() + readFileSync(new URL('page.css', import.meta.url), 'utf8');
    // The browser hashes exactly what stands between the style tags, so even one space added there
    // in `renderPage` would make it drop the whole style.
    style = { text, source: `'sha256-${createHash('sha256').update(text).digest('base64')}'` };
  }
  return style;
}

/** A page that runs no script, loads nothing and can be framed by nobody. */
export function renderPage({ title, body }: Page): { headers: Record<string, string>; markup: string } {
  const { text, source } = pageStyle();
  // The style goes in as ready markup, since escaping its quotes would change the text and so
  // break the hash.
  const page = html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <title>${title}</title>
        <link rel="icon" href="${icon}" />
        ${{ markup: `<style>${text}</style>` }}
      </head>
      <body>
        ${body}
      </body>
    </html> `;
  // The address of a sign-in page contains its key, which `no-referrer` keeps out of requests to
  // other pages. It also makes browsers send the form with the origin "null", which the server
  // accepts.
  return {
    markup: page.markup,
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': `default-src 'none'; style-src ${source}; font-src data:; img-src data:; form-action 'self'; base-uri 'none'; frame-ancestors 'none'`,
      'Referrer-Policy': 'no-referrer',
      'X-Frame-Options': 'DENY',
      'Cross-Origin-Opener-Policy': 'same-origin',
      'Cross-Origin-Resource-Policy': 'same-origin',
    },
  };
}
