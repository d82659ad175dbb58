/** A small shop on loopback for an agent's browser: sign in, order, place the order, download the receipt. */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/** It holds the characters that a tool's result escapes. */
export const SHOP_ACCOUNT = { username: 'dana@example.com', password: `t0p's "secret" \\ 4711` };

/**
 * The values stay the strings that the form sent. An order is stored only after its quantity has
 * passed the check in `answer`, so `Number(quantity)` gives a whole number from 1 up.
 */
interface ShopOrder {
  item: string;
  quantity: string;
  note: string;
}

/**
 * The request handler reads this same object, so a change that a test makes to `prices`, `pages`
 * or `orders` counts from the next request on.
 */
export interface Shop {
  /** Without a slash at its end. */
  url: string;
  /** For the allowed websites. */
  host: string;
  /** The same shop under a name that is not allowed. Its delivery frame comes from there. */
  otherUrl: string;
  /** One for each press of "Place order". */
  orders: ShopOrder[];
  /** In dollars; a change shows on `/catalog`, which needs no sign-in. */
  prices: Record<string, number>;
  /** Further pages, or others in place of the shop's, as the HTML of their body by path. */
  pages: Record<string, string>;
  stop(): Promise<void>;
}

/**
 * One pass over the value, so the ampersands it writes are not escaped again: `"` becomes `&#34;`.
 * A single quote stays, which is why attributes filled with it need double quotes.
 */
const escape = (value: string) => value.replace(/[<>&"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

const signInForm = (problem = '') => `<p role="alert">${problem}</p><form method="post" action="/sign-in">
  <p><label>Email <input name="username" autocomplete="username"></label></p>
  <p><label>Password <input name="password" type="password"></label></p>
  <button>Sign in</button></form>`;

const orderForm = ({ prices, otherUrl }: Shop) => `<form method="post" action="/review">
  <p><label for="item">Item</label> <select id="item" name="item">${Object.keys(prices)
    .map((item) => `<option>${item}</option>`)
    .join('')}</select></p>
  <p><label>Quantity <input name="quantity"></label></p>
  <p><label>Note <input name="note"></label></p>
  <button>Review</button></form>
  <iframe title="Delivery" src="${otherUrl}/delivery" width="500" height="240"></iframe>`;

/**
 * The hidden fields carry the order on to `POST /orders`. The server keeps nothing between the
 * review and the order, so the values arrive as fresh input and are checked again there.
 */
const reviewForm = (order: ShopOrder) => `<p>${escape(`${order.quantity} × ${order.item}`)}</p>
  <form method="post" action="/orders">${Object.entries({ ...order })
    .map(([name, value]) => `<input type="hidden" name="${name}" value="${escape(value)}">`)
    .join('')}<button>Place order</button></form>`;

/**
 * The search ignores case and finds parts of a name: `PAPER` lists "Copy paper: $6". An empty
 * search lists everything, since every string includes the empty one.
 */
const catalog = ({ prices }: Shop, wanted: string) => `<form action="/catalog">
  <input type="search" name="q" aria-label="Search products"></form>
  <ul>${Object.entries(prices)
    .filter(([item]) => item.toLowerCase().includes(wanted.toLowerCase()))
    .map(([item, price]) => `<li>${item}: $${price}</li>`)
    .join('')}</ul>`;

/**
 * The input has no name and stands in no form, so the page itself never submits what is typed
 * there.
 */
const DELIVERY = '<p>We deliver on Tuesdays.</p><label>Gate code <input></label>';

/**
 * Port 0 lets the system choose a free one, which is read back from the server once it listens.
 */
export async function startShop(port = 0): Promise<Shop> {
  // Holds whole `session=…` pairs rather than bare ids, so that a piece of the Cookie header can
  // be looked up as it is.
  const sessions = new Set<string>();

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { pathname, searchParams } = new URL(request.url ?? '/', shop.url);
    // Read ahead of the routing because signing in and ordering both need it. A GET without a body
    // gives an empty form.
    const form = new URLSearchParams(await text(request));
    // After a 303 the browser fetches the target with GET, so reloading the page that follows does
    // not send the form again.
    const redirect = (location: string) => response.writeHead(303, { Location: location }).end();
    const page = (title: string, body: string, status = 200) =>
      response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8' }).end(
        `<!doctype html><html lang="en"><title>${title}</title><body style="font: 18px sans-serif; margin: 2em">
        <nav><a href="/catalog">Catalog</a> <a href="/order">Order form</a></nav><h1>${title}</h1>${body}`,
      );

    const route = `${request.method} ${pathname}`;
    // Looked up before the shop's routes and before the session check, so such a page can replace
    // any path, for every method, and needs no sign-in. An empty string counts as a page too.
    const further = shop.pages[pathname];
    if (further !== undefined) return page('Paper Mill', further);
    if (route === 'GET /') return page('Paper Mill', '<p>Office supplies.</p>');
    if (route === 'GET /catalog') return page('Catalog', catalog(shop, searchParams.get('q') ?? ''));
    if (route === 'GET /delivery') return page('Delivery', DELIVERY);
    if (route === 'GET /sign-in') return page('Sign in', signInForm());
    if (route === 'POST /sign-in') {
      if (form.get('username') !== SHOP_ACCOUNT.username || form.get('password') !== SHOP_ACCOUNT.password) {
        return page('Sign in', signInForm('Wrong email or password.'), 401);
      }
      const session = `session=${randomUUID()}`;
      sessions.add(session);
      response.setHeader('Set-Cookie', `${session}; Max-Age=86400; HttpOnly; Path=/`);
      return redirect('/order');
    }
    // Unknown paths get their 404 here, without a detour to the sign-in. The pattern tests only
    // the beginning, so `/orders/1/receipt` passes, and so does `/orderly`, which ends in the 404
    // further down.
    if (!/^\/(order|review)/.test(pathname)) return page('Not found', '', 404);
    if (!request.headers.cookie?.split('; ').some((cookie) => sessions.has(cookie)))
      return redirect('/sign-in');

    const sent = {
      item: form.get('item') ?? '',
      quantity: form.get('quantity') ?? '',
      note: form.get('note') ?? '',
    };
    if (route === 'GET /order') return page('New order', orderForm(shop));
    // Covers `/orders` as well as `/review`, so skipping the review does not skip the check. A
    // quantity of `12` passes; `0`, `03`, `1.5` and an empty one do not.
    if (request.method === 'POST' && !(sent.item in shop.prices && /^[1-9]\d*$/.test(sent.quantity))) {
      return page('New order', `<p role="alert">Choose an item and a quantity.</p>${orderForm(shop)}`, 400);
    }
    if (route === 'POST /review') return page('Your order', reviewForm(sent));
    // `push` returns the new length, so order numbers begin at 1: the first order leads to
    // `/orders/1`.
    if (route === 'POST /orders') return redirect(`/orders/${shop.orders.push(sent)}`);

    // Without a match `number` is undefined, the index becomes NaN and no order is found, which
    // ends in the 404. Number 0 gives index -1 and ends there too.
    const [, number, receipt] = /^GET \/orders\/(\d+)(\/receipt)?$/.exec(route) ?? [];
    const order = shop.orders[Number(number) - 1];
    if (!order) return page('Not found', '', 404);
    if (!receipt) return page('Thank you', `<a href="/orders/${number}/receipt">Download receipt</a>`);
    // Uses the price at the time of the download, not of the order: 3 Toner at 48 make $144. An
    // item that has since been taken out of `prices` counts as 0.
    const total = Number(order.quantity) * (shop.prices[order.item] ?? 0);
    return response
      .writeHead(200, {
        'Content-Type': 'text/plain',
        'Content-Disposition': `attachment; filename="receipt-${number}.txt"`,
      })
      .end(`Receipt ${number}: ${order.quantity} x ${order.item}, total $${total}\n`);
  }

  const server = createServer((request, response) => {
    // Reading the body rejects when the client breaks off. Caught here, that costs one connection
    // instead of becoming an unhandled rejection.
    answer(request, response).catch(() => response.destroy());
  });
  await once(server.listen(port, '127.0.0.1'), 'listening');
  const address = server.address() as AddressInfo;
  const shop: Shop = {
    url: `http://127.0.0.1:${address.port}`,
    host: '127.0.0.1',
    otherUrl: `http://localhost:${address.port}`,
    orders: [],
    prices: { 'Copy paper': 6, Toner: 48, Envelopes: 9 },
    pages: {},
    async stop() {
      // `close` alone waits for open connections, and a browser may hold on to its own, so they
      // are cut before the event is awaited.
      server.close().closeAllConnections();
      await once(server, 'close');
    },
  };
  return shop;
}
