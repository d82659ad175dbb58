/**
 * Starts the stood-in models, web, mail and data services for development without a network. Prints one line: the environment
 * variables by which Tavrin and the vendors' client libraries find them. Runs until it is ended.
 */
import { startFinnhubStandIn } from './finnhubStandIn.ts';
import { GmailStandIn } from './gmail/gmailStandIn.ts';
import { fillSampleInbox } from './gmail/sampleInbox.ts';
import { startModelStandIns, type ModelRequest, type Part } from './modelStandIns.ts';
import { answerFriendly } from './friendlyAnswer.ts';
import { fillSampleCalendar } from './offline/calendar.ts';
import { addSampleReceipts, offlineBooks } from './offline/expenses.ts';
import { offlineShop } from './offline/shopOrder.ts';
import { startQuickbooksStandIn } from './quickbooksStandIn.ts';
import { startRfpStandIns } from './rfpStandIns.ts';
import { startShop } from './shop.ts';
import { startWebStandIn } from './web/webStandIn.ts';

const NOBODY = 'http://127.0.0.1:1';

/** An agent thinks for a moment, and then writes word by word. */
function answerInTime(request: ModelRequest): Part[] {
  const parts = answerFriendly(request);
  if (request.tools.length === 0) return parts;
  const slowly = (part: Part): Part[] =>
    typeof part === 'string'
      ? (part.match(/\s*\S+|\s+$/g) ?? []).flatMap((word) => [word, { pause: 20 }])
      : [part];
  return [{ pause: 300 }, ...parts.flatMap(slowly)];
}

const web = await startWebStandIn();
const finnhub = await startFinnhubStandIn();
const procurement = await startRfpStandIns();
const quickbooks = await startQuickbooksStandIn();
const gmail = await new GmailStandIn().start();
fillSampleInbox(gmail.mailbox);
fillSampleCalendar(gmail);
addSampleReceipts(gmail.mailbox);
offlineBooks.standIn = quickbooks;
offlineShop.url = (await startShop()).url;
const { env } = await startModelStandIns({ answer: answerInTime });
console.log(
  JSON.stringify({
    TAVRIN_BROWSER_LOOPBACK_ONLY: '1',
    // Local Files is looked up for updates, and finds nobody there.
    TAVRIN_ADVISORY_URL: NOBODY,
    TAVRIN_NPM_REGISTRY_URL: NOBODY,
    TAVRIN_PYPI_REGISTRY_URL: NOBODY,
    ...env,
    ...web.env,
    ...finnhub.env,
    ...procurement.env,
    ...quickbooks.env,
    ...gmail.env,
  }),
);
