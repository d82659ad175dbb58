/*
 * Runs the rendering path from source strings to both finished bodies. Text is mostly compared
 * exactly, since it is short and fully determined, while HTML is checked for a telling piece or
 * parsed into a DOM when the elements themselves matter. The first group covers markdown, the
 * second the identity and the two signed forms. Changing a margin or a separator in the renderers
 * can therefore fail a case here.
 */
import { parseHTML } from 'linkedom';
import { describe, expect, test } from 'vitest';
import { TAVRIN_MARK_CID } from '#shared/email/brandMark.ts';
import { emailIdentityFor, formatColleagueEmail, formatColleagueMarkdownEmail } from './colleagueEmail.ts';
import { renderEmailMarkdown } from './renderEmailMarkdown.ts';

/**
 * Wraps the HTML in a document of its own for the parser and returns a real array, so that results
 * can be mapped.
 */
const all = (html: string, selector: string) => [
  ...parseHTML(`<html><body>${html}</body></html>`).document.querySelectorAll(selector),
];

describe('markdown', () => {
  // Each row holds the markdown, the exact plain text and a piece the HTML must contain.
  test.each([
    ['**Bold** &amp; `a &amp; b` \\*', 'Bold & a &amp; b *', '<strong>Bold</strong> &amp; <span'],
    ['[Bid](https://a.example/?x=1&amp;y=2)', 'Bid (https://a.example/?x=1&y=2)', '?x=1&amp;y=2"'],
    ['https://a.example ann@a.example', 'https://a.example mailto:ann@a.example', 'href="mailto:ann@'],
    ['## One\r\n\r\n\r\n\r\n### Two\n---', 'One\n\nTwo\n\n---', 'font-size:16px'],
    ['3. a\n   - b\n4. c', '3. a\n   - b\n4. c', '<ol start="3"'],
    ['- a\n\n  b', '- a\n   b', 'a<br>b'],
    ['- [x] paid', '- [x] paid', '[x] paid</li>'],
    ['|A|B|\n|-|-:|\n||2|', 'A | B\n | 2', '<td align="right"'],
    ['> [!note]\n> **Soon**\n> Reply today.', 'Soon:\nReply today.', 'margin:0 0 8px">Reply today.'],
    ['> [!TIP] **Do** write margin:0 0 14px', 'Tip:\nDo write margin:0 0 14px', 'write margin:0 0 14px'],
    ['a\n\n> b\n> c', 'a\n\n    b\n    c', 'border-left:3px'],
    [
      ':::stats\nNew | 3 | success\nno bar\nDue | *1*\nLost |\n:::',
      'New: 3 · Due: *1* · Lost:',
      'width="33%"',
    ],
    [':::card warning | a | b\n# Roof\nFix it\n:::\nEnd', 'Roof (a | b)\nFix it\n\nEnd', '>a | b</span>'],
    [':::card warning\nopen', ':::card warning\nopen', ':::card'],
    ['a\n:::stats\n:::\nb', 'a\n\nb', 'a</p><p'],
  ])('%j', (markdown, text, html) => {
    // `toEqual` covers both fields at once, with the text compared in full and the HTML only by
    // the piece.
    expect(renderEmailMarkdown(markdown)).toEqual({ text, html: expect.stringContaining(html) });
  });

  test('only web and mail links that the caller allows become links', () => {
    // The first four fail on their scheme or lack of one, and the last has a good scheme but is
    // turned down by the callback.
    const targets = [
      'javascript:alert(1)',
      'java&#115;cript:x',
      'file:///etc/passwd',
      '//a.example',
      'https://b.example',
    ];
    const markdown = [...targets, 'https://a.example'].map((target) => `[go](${target})`).join(' ');
    const { html, text } = renderEmailMarkdown(markdown, { allowLink: ({ host }) => host !== 'b.example' });
    expect(all(html, 'a').map((a) => a.getAttribute('href'))).toEqual(['https://a.example']);
    // Five refused links leave a bare 'go' each, and only the sixth adds its address.
    expect(text).toBe('go go go go go go (https://a.example)');
  });

  // Ten levels go past the depth limit, while 20,000 exhaust the lexer's stack and take the
  // preformatted way out.
  test.each([10, 20_000])('words nested %i deep still arrive', (depth) => {
    const { html, text } = renderEmailMarkdown(`${'>'.repeat(depth)} deep`);
    expect(text).toContain('deep');
    // Quotes at depths 0 to 4 draw one table each, so five may nest but never six.
    expect(all(html, 'table table table table table table')).toEqual([]);
  });
});

describe('mail from a colleague', () => {
  const ann = { name: 'Ann', title: 'Buyer' };

  // The 81 letters are one over the limit for a title, and 'ANN' matches the name apart from its
  // case; each of the four roles must fall back to the default.
  test.each<readonly [{ name: string; role: string } | undefined, string, string]>([
    [undefined, 'Tavrin', 'Tavrin'],
    [{ name: ' Ann ', role: 'RFP\n  Coordinator' }, 'Ann', 'RFP Coordinator'],
    ...['A'.repeat(81), 'buyer', 'Buys things.', 'ANN'].map(
      (role) => [{ name: 'Ann', role }, 'Ann', 'Tavrin'] as const,
    ),
  ])('%j signs as %s, %s', (agent, name, title) => {
    expect(emailIdentityFor(agent)).toEqual({ name, title });
  });

  test('the plain form', () => {
    // Mixes trailing blanks, a carriage return and a run of newlines to exercise the clean-up, and
    // the asterisks must survive as typed.
    const { body, htmlBody } = formatColleagueEmail(ann, 'Hi **Bo** \t\r\n\n\n\n- a\n- b\n', ['Price list']);
    expect(body).toBe('Hi **Bo**\n\n- a\n- b\n\nSources:\n- Price list\n\nBest,\nAnn\nBuyer');
    expect(all(htmlBody, 'li').map((item) => item.textContent)).toEqual(['a', 'b', 'Price list']);
    // This form never refers to the mark, so nothing has to be attached for it.
    expect(htmlBody).not.toContain('cid:');
  });

  test('the markdown form', () => {
    const options = { sources: ['[List](https://a.example)'], footer: ['One', 'Two'], preheader: 'Peek' };
    const { body, htmlBody } = formatColleagueMarkdownEmail(ann, 'a\nb', { ...options, breaks: true });
    // The break set for the body holds in both forms. The sources heading is followed by a blank
    // line here, unlike the plain form, because it is a paragraph and the list a block of its own.
    expect(body).toBe('a\nb\n\nSources:\n\n- List (https://a.example)\n\nBest,\nAnn\nBuyer\n\nOne\nTwo');
    for (const piece of ['a<br>b', 'One<br>Two', `src="cid:${TAVRIN_MARK_CID}"`])
      expect(htmlBody).toContain(piece);
    // The preview text must sit directly in the hidden element.
    expect(htmlBody).toMatch(/display:none[^>]*>Peek</);
  });

  test("a stranger's markup stays text wherever it stands", () => {
    // Closes an attribute and a tag before opening an element, so it would show up in the DOM
    // wherever escaping were left out.
    const x = '"><img src=x onerror=alert(1)>';
    // Places the string in raw HTML, a heading, code, an image, a link, a table, an alert, figures
    // and a card, each of which builds its HTML in a different spot.
    const markdown = [
      `<div>${x}</div>`,
      `# ${x} \`${x}\` ![${x}](https://a.example/p.png) [a](https://a.example/"onerror="x) &lt;img src=x&gt;`,
      `\`\`\`\n${x}\n\`\`\``,
      `|${x}|\n|-|\n|<script>${x}|`,
      `> [!NOTE]\n> **a ${x}a**\n> ${x}`,
      `:::stats\n${x}|${x}|${x}\n:::\n:::card ${x}|${x}\n# ${x}\n:::`,
    ].join('\n\n');
    const identity = { name: x, title: x, note: x };
    const options = { sources: [x], footer: [x], preheader: x, header: { left: x, right: x } };
    // Both forms are checked as one string, so a single query covers them.
    const html =
      formatColleagueMarkdownEmail(identity, markdown, options).htmlBody +
      formatColleagueEmail(identity, `${x}\n\n- ${x}`, [x]).htmlBody;
    // The signature image is the one element allowed to match, recognised by its alternative text;
    // any further match would lengthen the list.
    expect(all(html, 'img, script, [onerror]').map((found) => found.getAttribute('alt'))).toEqual(['Tavrin']);
  });
});
