/**
 * Starts the stood-in models for development without a network. Prints one line: the environment variables
 * by which the vendors' client libraries find them. Runs until it is ended.
 */
import { startModelStandIns } from './modelStandIns.ts';
import { answerFriendly } from './friendlyAnswer.ts';

const { env } = await startModelStandIns({ answer: answerFriendly });
console.log(JSON.stringify(env));
