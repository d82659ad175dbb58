/**
 * Starts the stood-in models, web and data services for development without a network. Prints one line: the environment
 * variables by which Tavrin and the vendors' client libraries find them. Runs until it is ended.
 */
import { startFinnhubStandIn } from './finnhubStandIn.ts';
import { startModelStandIns } from './modelStandIns.ts';
import { answerFriendly } from './friendlyAnswer.ts';
import { startRfpStandIns } from './rfpStandIns.ts';
import { startWebStandIn } from './web/webStandIn.ts';

const web = await startWebStandIn();
const finnhub = await startFinnhubStandIn();
const procurement = await startRfpStandIns();
const { env } = await startModelStandIns({ answer: answerFriendly });
console.log(JSON.stringify({ ...env, ...web.env, ...finnhub.env, ...procurement.env }));
