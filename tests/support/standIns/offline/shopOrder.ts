/*
 * Plays an agent that orders toner in a small shop through the browser's tools, and one that only
 * reads a price there. Both know a page by its snapshot: they look for an element by role and
 * name, and pass on the ref that stands beside it. A snapshot has to be read again after a step
 * that changes the page, before its elements can be used. The shop's address is filled in from
 * outside, so it is read when the work starts and not when the module loads.
 */
import { replay, type Work } from '../replay.ts';
import { SHOP_ACCOUNT, type Shop } from '../shop.ts';
import type { OfflineScript } from './offlineScript.ts';

/** Whoever starts the shop says where it is. */
export const offlineShop: Pick<Shop, 'url' | 'host'> = { url: '', host: '127.0.0.1' };

/** The browser's tools, for an agent that knows of a page only what it has read. */
export function browsingAgent(tools: readonly string[]) {
  function* call(tool: string, input: object = {}): Work {
    // The offered name may carry a prefix, so its ending decides. If none fits, the short name is
    // called as it is.
    const name = tools.find((offered) => offered.endsWith(tool)) ?? tool;
    const [result = ''] = yield [{ name, input }];
    // Without the backslashes, quotes that arrive escaped match patterns such as textbox
    // "Password".
    return result.replaceAll('\\', '');
  }
  const read = () => call('browser_snapshot');
  /** The arguments that name an element of a page that was read. */
  const on = (page: string, role: string, element: string) => ({
    element,
    target: new RegExp(`${role} "${element}"(?: \\[\\w+\\])* \\[ref=(\\w+)`).exec(page)?.[1],
  });
  // Reads the page first, so the ref is that of the page as it stands now. An element that is not
  // found leaves the target undefined.
  function* click(role: string, element: string): Work {
    return yield* call('browser_click', on(yield* read(), role, element));
  }
  return { call, read, on, click };
}

/**
 * The message ends at a quote with a comma or a brace behind it, so quotes around a word inside it
 * do not cut it short.
 */
const problemOf = (result: string) => /"error":\s*"(.*?)"[,}]/.exec(result)?.[1];

export function* orderToner(tools: readonly string[], { url, host } = offlineShop): Work {
  const { call, read, on, click } = browsingAgent(tools);
  const unopened = problemOf(yield* call('browser_navigate', { url: `${url}/order` }));
  if (unopened) return `I could not open the shop. ${unopened}`;
  let page = yield* read();

  // A password box means that the shop wants a sign-in. With a session still open, this whole part
  // is skipped.
  if (page.includes('textbox "Password"')) {
    const saved = yield* call('use_credential', { name: `browser-sign-in-${host}`, field: 'password' });
    // Looks for the placeholder of a saved sign-in. That placeholder is what gets typed, so these
    // calls do not hold the saved password itself.
    const [text] = /\{\{credential:.*?\}\}/.exec(saved) ?? [];
    if (text) {
      yield* call('browser_type', { ...on(page, 'textbox', 'Email'), text: SHOP_ACCOUNT.username });
      yield* call('browser_type', { ...on(page, 'textbox', 'Password'), text });
      yield* call('browser_click', on(page, 'button', 'Sign in'));
    } else {
      // With no saved sign-in the owner takes over the page, and needs the account's details for
      // it.
      const message = `Sign in as ${SHOP_ACCOUNT.username} with the password ${SHOP_ACCOUNT.password}`;
      yield* call('browser_hand_off', { reason: 'sign_in', message });
    }
    // The old snapshot shows the sign-in form, so the check below and the refs of the order form
    // need a new one.
    page = yield* read();
  }
  if (!page.includes('textbox "Quantity"')) return 'I could not sign in to the shop.';

  yield* call('browser_select_option', { ...on(page, 'combobox', 'Item'), values: ['Toner'] });
  yield* call('browser_type', { ...on(page, 'textbox', 'Quantity'), text: '2' });
  yield* call('browser_click', on(page, 'button', 'Review'));
  // The button is looked for on the page that follows Review, which is why this goes through
  // click() and its new snapshot.
  const unplaced = problemOf(yield* click('button', 'Place order'));
  if (unplaced) return `The order was not placed. ${unplaced}`;
  let downloaded = yield* click('link', 'Download receipt');
  // The download may not be reported at once, so it waits one time and looks again. The order
  // stands either way, and the answer just leaves out a receipt that did not come.
  if (!downloaded.includes('as evidence')) downloaded = yield* call('browser_wait_for', { time: 2 });
  return `I ordered two toners${downloaded.includes('as evidence') ? ' and downloaded the receipt' : ''}.`;
}

function* checkPrices(tools: readonly string[]): Work {
  const { call, read } = browsingAgent(tools);
  // The browser's tools may have to be switched on first, which is possible only where
  // activate_tools is offered.
  if (tools.includes('activate_tools')) yield* call('activate_tools', { purpose: 'browser' });
  const unopened = problemOf(yield* call('browser_navigate', { url: `${offlineShop.url}/catalog` }));
  if (unopened) return `I could not open the shop. ${unopened}`;
  return `Toner costs ${/Toner: (\$\d+)/.exec(yield* read())?.[1]}.`;
}

/** Also the job of a room that was described with the words "prices" and "shop". */
export const priceCheck: OfflineScript = {
  words: 'price check',
  tool: 'publish_room_result',
  answer: (results, tools) => replay(checkPrices(tools), results),
};

/**
 * A function, because the host may still change after the module has loaded.
 */
const preparation = () =>
  [
    `First add the browser under Settings > Connections, with \`${offlineShop.host}\` among its allowed websites. Then ask me again.`,
    `I will hand you the page to sign in, unless you save a sign-in for \`${offlineShop.host}\`: \`${SHOP_ACCOUNT.username}\`, with the password that I tell you at the first try.`,
  ].join('\n\n');

export const shopOrder: OfflineScript = {
  words: 'browser order',
  brings: 'an order in a small shop, with your approval before the last button',
  tool: 'activate_tools',
  // The first result belongs to activate_tools, which orderToner does not call. It is taken off so
  // that the others line up with the calls of that generator.
  answer([activated, ...results], tools) {
    if (activated === undefined)
      return [{ calls: [{ name: 'activate_tools', input: { purpose: 'browser' } }] }];
    // Asked only after the activation. If there is still no browser tool, the owner is told how to
    // add one.
    const hasBrowser = tools.some((tool) => tool.endsWith('browser_navigate'));
    return hasBrowser ? replay(orderToner(tools), results) : [preparation()];
  },
};
