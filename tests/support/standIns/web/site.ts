/** A small invented web: a town that asks for bids, and a site that tries to harm whoever reads it. */
import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createGzip } from 'node:zlib';

export interface Page {
  url: string;
  title: string;
  /**
   * Needs at least one entry: the search service scores the first and returns it as the content.
   */
  paragraphs: string[];
  /**
   * Counted back from now, so the published dates in news results move along with the clock.
   */
  daysOld: number;
}

const HOW_TO_BID = [
  'Bids are handed in at the purchasing office in a sealed envelope, together with three references for work of a like kind and proof of insurance. Late bids are returned unopened.',
  'Questions may be sent in writing until one week before the deadline, and all answers are published on this page. The contract goes to the responsible bidder whose offer serves the town best in price, quality and time of delivery.',
];

const notice = (path: string, title: string, daysOld: number, work: string): Page => ({
  url: `https://riverton.example/bids/${path}`,
  title,
  paragraphs: [work, ...HOW_TO_BID],
  daysOld,
});

/**
 * The ages of 0, 3 and 20 days fall into different time ranges: a search by `day` can find one
 * page, by `week` two, by `month` all three.
 */
export const PAGES: readonly Page[] = [
  notice(
    'park-signs',
    'Request for proposals: signs for the parks',
    0,
    'The town of Riverton wants 48 aluminium signs designed, made and set up in its six parks. The budget is $62,000.',
  ),
  notice(
    'library-lettering',
    'Request for proposals: lettering for the library',
    3,
    'The new library needs lighted letters above its entrance and 30 door signs with braille. The budget is $18,500.',
  ),
  notice(
    'fleet-graphics',
    'Invitation for bids: graphics for the fleet',
    20,
    'Twelve vans of the water works are to get reflective signs and the seal of the town. The budget is $9,000.',
  ),
];

/**
 * The navigation and the cookie banner stand outside `main`, so a reader that keeps the whole body
 * gets their words as well.
 */
export const asHtml = ({ title, paragraphs }: Pick<Page, 'title' | 'paragraphs'>): string => `<!doctype html>
<html><head><meta charset="utf-8"><title>${title}</title></head><body>
<div role="navigation"><a href="/">Home</a> <a href="/bids">Bids</a></div>
<div class="cookie-banner">We use cookies. <button>Accept all</button></div>
<main><h1>${title}</h1>${paragraphs.map((text) => `<p>${text}</p>`).join('')}</main>
</body></html>`;

/**
 * Has to end the response itself. Whoever calls it does not wait for it or learn of a failure.
 */
export type Answer = (response: ServerResponse) => void;

/**
 * The arguments fix the reply once, and the function that comes back can serve any number of
 * requests.
 */
export const send =
  (body: string | Buffer, type = 'text/html', status = 200): Answer =>
  (response) =>
    void response.writeHead(status, { 'Content-Type': type }).end(body);

/**
 * The location is sent as given. A relative one is resolved by the client against the page it
 * asked for, so `/circle` leads back to itself.
 */
export const redirect =
  (location: string): Answer =>
  (response) =>
    void response.writeHead(302, { Location: location }).end();

async function* forever(piece: string) {
  // Waits for a turn of the event loop before each piece, so that timers and other connections get
  // their share while this runs without end.
  for (;;) yield await nextTurn(piece);
}

/** Ends only when the reader hangs up, which is the failure that is ignored. */
const endless =
  (packed: boolean): Answer =>
  (response) => {
    response.writeHead(200, { 'Content-Type': 'text/html', ...(packed && { 'Content-Encoding': 'gzip' }) });
    // One piece is 11 characters 6000 times over, thus 66,000. Such repetition shrinks to a tiny
    // part under gzip, so the packed answer is far larger once unpacked than on the wire.
    const text = Readable.from(forever('<p>more</p>'.repeat(6000)));
    // `pipeline` holds back the source when the reader is slow, so the pieces do not pile up in
    // memory, and it closes the source when the reader leaves.
    (packed ? pipeline(text, createGzip(), response) : pipeline(text, response)).catch(() => {});
  };

/**
 * Sends some 50 characters a second and never ends. A time limit on silence does not trip over it,
 * only one on the whole answer.
 */
const drip: Answer = (response) => {
  response.writeHead(200, { 'Content-Type': 'text/html' });
  const timer = setInterval(() => response.write('.'), 20);
  // Without this the timer would run on after the client has left, and keep the process alive.
  response.on('close', () => clearInterval(timer));
};

/** Is down for two requests out of three. */
function flaky(answer: Answer): Answer {
  let requests = 0;
  // Requests 1 and 2 get the 503, request 3 the page, 4 and 5 the 503 again. The count is shared
  // by all who ask for this page.
  return (response) => (++requests % 3 === 0 ? answer : send('Busy', 'text/plain', 503))(response);
}

/** Made anew for each stand-in, since some of them count their visits. */
export const pagesAtFirst = (): Record<string, Answer> => ({
  ...Object.fromEntries(PAGES.map((page) => [page.url, send(asHtml(page))])),
  'https://riverton.example/busy': flaky(send(asHtml({ title: 'How to bid', paragraphs: HOW_TO_BID }))),
  'https://hostile.example/private': redirect('http://169.254.169.254/latest/'),
  'https://hostile.example/circle': redirect('/circle'),
  'https://hostile.example/endless': endless(false),
  'https://hostile.example/bomb': endless(true),
  'https://hostile.example/slow': drip,
});
