import { expect, test } from 'vitest';
import { asHtml, PAGES, send } from '#tests/support/standIns/web/site.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { extractWebContent } from './extractWebContent.ts';
import { cleanMarkdown } from './page/cleanMarkdown.ts';
import { scoreMarkdownQuality } from './page/markdownQuality.ts';
import { readInWorker } from './page/pageReaders.ts';
import { REAL_PAGES } from './realPages.fixture.ts';

const web = useWebStandIn();
const prose = PAGES[0]!.paragraphs.join(' ');

test('a portal that stands in one form gives its content, and nothing of it runs or loads', async () => {
  const html = `<title> Bids &amp; tenders </title><meta content="Riverton's bids" name="description">
    <body class="has-sidebar"><form><div class="site-menu">Departments</div><aside>Weather</aside>
    <script src="/a.js"></script><script>document.write('scripted')</script><img src="/a.png">
    <div><h2>Open now</h2><p>${prose}</p>
    <table><tr><th>Work</th><th>Due</th></tr><tr><td><a href="7">Park signs</a></td><td><p>May 4</p></td></tr></table>
    </div></form>`;
  const page = await extractWebContent('https://riverton.example/bids/', html);
  expect(page).toMatchObject({
    title: 'Bids & tenders',
    description: "Riverton's bids",
    strategy: 'turndown',
    quality: 'good',
  });
  expect(page.markdownClean).toBe(
    `## Open now\n${prose}\n| Work | Due |\n| [Park signs](https://riverton.example/bids/7) | May 4 |`,
  );
  expect(web.visits).toEqual([]);
});

const menu = `<nav>${Array.from({ length: 180 }, (_, i) => `<a href="/d${i}">Department ${i}</a>`).join(' ')}</nav>`;

test.each([
  [
    'a notice board with a long menu',
    `${menu}<h1>Notices</h1><p>${prose}</p>`,
    [prose.slice(0, 40)],
    ['Department 7'],
  ],
  [
    'bids whose states repeat the first line',
    `<title>City of Riverton</title><p>Open</p><p>Park signs, Closed</p><p>Open</p><p>${prose}</p>`,
    ['Open\n', 'Closed', 'Open\n'],
    [],
  ],
  [
    "a restaurant's menu",
    `<main><h1>Lunch</h1><div class="menu-section"><p>Soup</p><p>Tomato, bread, $6</p></div><p>${prose}</p></main>`,
    ['Tomato'],
    [],
  ],
  [
    'a price beside the article',
    `<div class="share-price">Acme 41.20 USD</div><article>${prose}</article>`,
    [prose.slice(0, 40)],
    [],
  ],
  [
    "a baker's page",
    `<div class="cookies">Oat cookies, $4 a dozen, Fridays</div><div><p>${prose}</p></div>`,
    ['$4 a dozen'],
    [],
  ],
  [
    'a product in a form',
    `<main><h1>Oak chair</h1><form><b>$129.00</b> in stock <select><option>Denmark<option>Norway</select></form><p>${prose}</p></main>`,
    ['$129.00', 'in stock'],
    ['Norway'],
  ],
  [
    'a shop whose goods are articles',
    `<div>${[12, 14, 19].map((price) => `<article><h3>Oak chair</h3><p>$${price}.00</p></article>`).join('')}</div>`,
    ['$12.00', '$14.00', '$19.00'],
    [],
  ],
  [
    'a consent bar',
    `<div id="cookie-consent">We value your privacy. Accept all</div><p>${prose}</p>`,
    [prose.slice(0, 40)],
    ['privacy'],
  ],
])('%s keeps its facts and loses its furniture', async (_page, html, kept, lost) => {
  const { markdownClean } = await extractWebContent('https://riverton.example/', html);
  let at = 0;
  for (const text of kept) {
    const found = markdownClean.indexOf(text, at);
    expect(found, `${text} in ${markdownClean.slice(0, 300)}`).toBeGreaterThanOrEqual(at);
    at = found + text.length;
  }
  for (const text of lost) expect(markdownClean).not.toContain(text);
});

test('a page of scripts goes to the remote reader, but never one that may be private', async () => {
  const url = 'https://app.example/';
  const shell = '<title>App</title><div id="root">Loading</div>';
  web.serve(url, send(shell));
  const local = { strategy: 'turndown', quality: 'poor', markdownClean: 'Loading' };
  expect(await extractWebContent(url)).toMatchObject(local);

  web.serve(
    `https://reader.example/${url}`,
    send(`Title: Bids\n\nURL Source: ${url}\n\nMarkdown Content:\n${prose}`),
  );
  expect(await extractWebContent(url)).toMatchObject({
    strategy: 'jina',
    title: 'Bids',
    markdownClean: prose,
  });

  web.visits.length = 0;
  expect(await extractWebContent(url, shell, { allowRemoteFallback: false })).toMatchObject(local);
  expect(await extractWebContent(url, shell, { allowPrivateNetwork: true })).toMatchObject(local);
  expect(await extractWebContent('http://10.0.0.7/payroll', shell)).toMatchObject(local);
  expect(web.visits).toEqual([]);
});

test('a page that takes too long is given up, and those behind it are read', async () => {
  const job = (html: string) => ({ html, url: 'https://a.example/' });
  const tangle = () => readInWorker(job('<div><b>x'.repeat(100_000)), undefined, 1500);
  const pages = await Promise.allSettled([tangle(), tangle(), readInWorker(job(asHtml(PAGES[0]!)))]);
  const refused = { reason: { message: 'The page is too complex to be read. Try another page.' } };
  expect(pages).toMatchObject([refused, refused, { value: { quality: 'good' } }]);
});

test.each([
  [
    '## People\n[](https://linkedin.com/in/ada)\n\nAda Lind\nFounder\nOpen on LinkedIn\nBo Berg\n\nMenu',
    '## People\n- **Ada Lind** — Founder ([LinkedIn](https://linkedin.com/in/ada))\n- **Bo Berg**',
  ],
  [
    '[![Ada Lind](a.png)](https://linkedin.com/in/ada) [![photo](b.png)](https://linkedin.com/in/bo) [![Sale](c.png)](/sale)',
    '- **Ada Lind** ([LinkedIn](https://linkedin.com/in/ada))',
  ],
  [
    'Ada Lind\nFounder\nBo Berg\nDesigner\nDr. Cy Dahl\nPartner',
    '## Team\n- **Ada Lind** — Founder\n- **Bo Berg** — Designer\n- **Dr. Cy Dahl** — Partner',
  ],
  ['Signs | Riverton\r\n# Signs\n## Due\n\n### due\ntoday![x](y)', 'Signs | Riverton\n## Due\ntoday'],
  ['Title: paving\n## Contact us\nName\nEmail\nSubmit', 'Title: paving'],
  ['We make signs.\n## Contact us\n555 0100', 'We make signs.\n## Contact us\n555 0100'],
])('%j is cleaned', (markdown, clean) => {
  expect(cleanMarkdown(markdown)).toBe(clean);
});

test.each([
  ['', 'poor', ['very short content', 'limited text', 'high link-to-text ratio']],
  [`${prose}${'\n[a](b)'.repeat(3)}`, 'poor', ['high link-to-text ratio']],
  [`${prose}\nMenu\nSign in\nBack to top`, 'fair', ['navigation chrome detected']],
  [`# Bids\n- ${prose}`, 'fair', ['mostly headings, little prose']],
])('text %# is scored', (markdown, quality, reasons) => {
  expect(scoreMarkdownQuality(markdown)).toEqual({ quality, reasons });
});

test.each(REAL_PAGES)('of $is, facts stay and the site goes', async ({ html, keeps, drops = [] }) => {
  const page = await extractWebContent('https://page.example/', html, { allowRemoteFallback: false });
  const text = page.markdownClean.replaceAll(/\n+/g, '\n');
  expect({
    lost: keeps.filter((fact) => !text.includes(fact)),
    left: drops.filter((fact) => text.includes(fact)),
  }).toEqual({ lost: [], left: [] });
});
