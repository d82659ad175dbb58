/*
 * Sends three heavy mails, one after another, to the sanitizer worker and times each from posting
 * to answer. Start-up of the worker is left out, and an answer with an error ends the benchmark.
 * Waiting for each answer before the next mail lets all of them use the same `id`.
 */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { SanitizerMessage } from '#shared/email/sanitizedHtml.ts';
import type { Figure } from './measuring.ts';

/**
 * Nine tags a row: 2,222 rows and the table's own two make exactly 20,000.
 */
const row = (n: number) =>
  `<tr><td style="padding:8px;color:#333"><a href="https://shop.example/${n}">Offer</a><img src="https://shop.example/${n}.png" width="80" alt="Offer"></td><td>${'Words of an offer. '.repeat(112)}</td></tr>`;

/**
 * The styles repeat five unfinished pieces of CSS to about 199,000 characters, five times each,
 * which comes to nearly 5 MB.
 */
const MAILS = {
  'a newsletter of 5 MB and 20,000 tags': `<table>${Array.from({ length: 2_222 }, (_, n) => row(n)).join('')}</table>`,
  '20,000 held images': '<img src="https://shop.example/a.png" alt="a">'.repeat(20_000),
  '5 MB of hostile styles': ['image(', 'url ', '/*', 'url("', '\\']
    .map((piece) => `<p>x</p><style>${piece.repeat(199_000 / piece.length)}</style>`.repeat(5))
    .join(''),
};

export async function run(): Promise<Figure[]> {
  const worker = new Worker(new URL('../src/main/workers/email-sanitizer-worker.ts', import.meta.url));
  try {
    // The worker's first message says that it is up. Were it not awaited, it would be taken for
    // the answer to the first mail.
    await once(worker, 'message');
    const figures = [];
    for (const [name, html] of Object.entries(MAILS)) {
      const start = performance.now();
      worker.postMessage({ id: 1, input: { html } });
      const [answer] = (await once(worker, 'message')) as [SanitizerMessage];
      if ('error' in answer) throw new Error(answer.error);
      figures.push({
        name: `sanitizing ${name}`,
        value: performance.now() - start,
        unit: 'ms',
        limit: 2_000,
      });
    }
    return figures;
  } finally {
    await worker.terminate();
  }
}
