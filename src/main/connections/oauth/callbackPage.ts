/*
 * Builds the complete HTML page that ends a sign-in in the browser tab. The style is part of the
 * page and no other file is referred to, because the callback server stops listening once it has
 * answered. The outcome selects the title, heading, text and badge, and only the error text can
 * contain words from outside.
 */
import { escapeHtml } from '#shared/escapeHtml.ts';

/**
 * Also the CSS class of the badge, so each value needs a rule of the same name in `STYLE`.
 */
type CallbackOutcome = 'success' | 'error';

const STYLE = `
  :root { color-scheme: light dark; --page: #f1f1ed; --sheet: #fff; --line: #dcdfdb; --ink: #17221e;
    --ink-2: #47534e; --done: #1d7640; --failed: #b83930; }
  @media (prefers-color-scheme: dark) {
    :root { --page: #101614; --sheet: #1a2320; --line: #303b37; --ink: #eef2ef; --ink-2: #b4c0ba; }
  }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--page);
    color: var(--ink); font: 15px/1.5 "Hanken Grotesk", "Segoe UI", system-ui, sans-serif; }
  main { box-sizing: border-box; width: min(26rem, calc(100vw - 2rem)); padding: 2rem; text-align: center;
    background: var(--sheet); border: 1px solid var(--line); border-radius: 14px; }
  .badge { width: 48px; height: 48px; margin: 0 auto 16px; display: grid; place-items: center;
    border-radius: 50%; color: #fff; font-size: 24px; font-weight: 620; }
  .success { background: var(--done); }
  .error { background: var(--failed); }
  h1 { margin: 0 0 8px; font-size: 20px; }
  p { margin: 0; color: var(--ink-2); overflow-wrap: anywhere; }
  .slogan { margin-top: 16px; }
  .brand { margin-top: 24px; color: var(--ink); font-weight: 620; }
`;

/** What the browser tab shows after the provider sent the owner back. `detail` comes from outside. */
export function renderCallbackPage(kind: CallbackOutcome, detail?: string | null): string {
  const success = kind === 'success';
  const title = success ? 'Connected' : 'Authorization failed';
  const heading = success ? 'You&rsquo;re all set' : 'Authorization failed';
  // Inserted below as raw HTML, so `detail` must be escaped here. A null or empty one gives the
  // general sentence. No full stop is added after it: `access_denied` reads `access_denied Close
  // this tab`.
  const text = success
    ? 'The connection is ready. You can close this tab and return to Tavrin.'
    : `${detail ? escapeHtml(detail) : 'Something went wrong during authorization.'} Close this tab and try connecting again from Tavrin.`;
  // Browsers may ignore `window.close()` in a tab that no script opened, so the text asks the
  // owner to close it too.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Tavrin &middot; ${title}</title>
<style>${STYLE}</style>
</head>
<body>
<main>
<div class="badge ${kind}" aria-hidden="true">${success ? '&#10003;' : '!'}</div>
<h1>${heading}</h1>
<p>${text}</p>
${success ? '<p class="slogan">Get Great Things Done</p>\n' : ''}<p class="brand">Tavrin</p>
</main>
<script>setTimeout(() => window.close(), 2500);</script>
</body>
</html>
`;
}
