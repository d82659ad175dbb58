/*
 * Measures how long three readers of outside text block the main thread: link extraction, PDF
 * reading and requirement mining. Each gets about a megabyte, and each figure is held to the same
 * 100 ms. The inputs are built beforehand, so making them does not count.
 */
import { extractPublicWebDetailLinks } from '#main/programs/rfp/sources/crawl/detailLinks.ts';
import { readRfpNotice } from '#main/programs/rfp/sources/readRfpNotice.ts';
import { extractRequirementSentences } from '#main/programs/rfp/sources/requirements.ts';
import { plainPdf } from '#tests/support/plainPdf.ts';
import { measureBlocks, type Figure } from './measuring.ts';

const MB = 1_000_000;
const LIMIT_MS = 100;

/**
 * Rounds down, so the result never exceeds a million characters: '<script' fits 142,857 times and
 * gives 999,999.
 */
const megabyteOf = (piece: string) => piece.repeat(Math.floor(MB / piece.length));

/** How long a megabyte of a stranger's making holds up the main thread. */
export async function run(): Promise<Figure[]> {
  const row = (n: number) =>
    `<tr><td>${'RFP for park signs. '.repeat(22)}<a href="/bid/${n}?b=1&a=2">Open</a></tr>`;
  const list = `<table>${Array.from({ length: 2000 }, (_, n) => row(n)).join('')}</table>`;
  // 20 lists of 60 strings with 798 characters each make 957,600 characters of text.
  const pdf = plainPdf(
    Array.from({ length: 20 }, () => Array<string>(60).fill('Work as described. '.repeat(42))),
  );
  // The body of a Response can be read only once, so this one serves a single reading.
  const response = new Response(pdf, { headers: { 'Content-Type': 'application/pdf' } });
  const figures = [
    ...(await measureBlocks(
      'the links of a list of 1 MB',
      () => extractPublicWebDetailLinks(list, 'https://town.gov/bids', 'park signs'),
      LIMIT_MS,
    )),
    ...(await measureBlocks(
      'a PDF of 1 MB',
      () => readRfpNotice(response, AbortSignal.timeout(60_000)),
      LIMIT_MS,
    )),
  ];
  // Besides an ordinary paragraph, these are awkward repeats: tags that never close, sentences of
  // one letter, bare breaks and ampersands without a semicolon.
  for (const piece of ['<p>Work is to be done as described.</p>', '<script', '<li ', 'a. ', '<br>', '&a']) {
    const page = megabyteOf(piece);
    const mine = () => extractRequirementSentences(page);
    figures.push(...(await measureBlocks(`mining 1 MB of "${piece}"`, mine, LIMIT_MS)));
  }
  return figures;
}
