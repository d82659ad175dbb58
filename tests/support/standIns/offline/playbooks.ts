/*
 * Plays both ends of a playbook: the chat that sets it up and starts it, and the run that then
 * looks for bids. The two meet through the instruction, which the chat saves in the playbook and
 * which, in lower case, is also the words of the run's script. The work is written as generators
 * that yield a batch of tool calls and take back the results in the same order. A generator runs
 * through only once, so an answer makes a new one and hands it to replay with the results so far.
 */
import { replay, type Work } from '../replay.ts';
import type { OfflineScript } from './offlineScript.ts';
import { field } from './web.ts';

const SCOUT = 'Find the bids for signs in Riverton, and publish those that are new';
const SCOUT_AFTER_RULES =
  'Read https://riverton.example/busy on how to bid, then publish the new bids for signs';
const COLLECTION = 'bids';

function* call(name: string, input: object): Work {
  const [result = ''] = yield [{ name, input }];
  return result;
}

/** In a chat: sets the playbook up unless it is there, runs it, and tells what it has left on Home. */
function* runFromChat(name: string, instruction: string): Work {
  // Cutting the listing at its braces keeps a name next to the id of the same entity, as long as
  // no brace stands between the two. The first playbook of that name wins.
  function* find(): Work<string | undefined> {
    const listed = yield* call('list_entities', { entityType: 'playbook' });
    return listed
      .split('{')
      .flatMap((entity) => (field(entity, 'name')[0] === name ? field(entity, 'id') : []))[0];
  }
  function* cards(): Work<string[]> {
    const titles = field(yield* call('list_entities', { entityType: 'record' }), 'name');
    // The card that sums a run up comes in its own time.
    return titles.filter((title) => !title.endsWith(' is done'));
  }
  let playbookId = yield* find();
  if (!playbookId) {
    yield* call('output', { kind: 'hook', payload: { name, type: 'manual', instruction } });
    playbookId = yield* find();
  }
  // New cards are told by title alone: with A before the run, and A and B after it, only B is
  // reported.
  const before = yield* cards();
  const run = yield* call('run_playbook', { playbookId });
  if (field(run, 'status')[0] !== 'completed') return `“${name}” did not get to its end.`;
  const added = (yield* cards()).filter((title) => !before.includes(title));
  return added.length > 0
    ? `“${name}” has published these cards:\n\n- ${added.join('\n- ')}`
    : `“${name}” is done, and had no new card to publish.`;
}

function* scout(stream: string): Work {
  const urls = new Set(field(yield* call('web_search', { query: 'bids for signs' }), 'url'));
  // One yield holds all the fetches, so the pages come back in one batch, in the order of the
  // URLs.
  const pages = yield [...urls].map((url) => ({ name: 'fetch_web', input: { url } }));
  const bids = pages.map((page) => ({
    url: field(page, 'url')[0] ?? '',
    title: field(page, 'title')[0],
    agency: 'Town of Riverton',
    score: 80,
  }));
  // The URL is the key here because the ids for finalize_records are the URLs that filter_unseen
  // gives back.
  yield bids.map((fields) => ({
    name: 'stage_record',
    input: { collection: COLLECTION, key: fields.url, fields },
  }));
  const ids = field(yield* call('filter_unseen', { stream, items: bids, keyField: 'url' }), 'url');
  if (ids.length === 0) return `All ${bids.length} bids were seen before.`;
  const emitAs = { packId: 'sled-rfp', recordType: 'rfp_opportunity' };
  // This must name the stream that filter_unseen was asked about, or the next run could not skip
  // these bids.
  yield* call('finalize_records', { collection: COLLECTION, ids, promoteToSeenStream: stream, emitAs });
  return `${ids.length} of ${bids.length} bids are new.`;
}

function* scoutAfterRules(): Work {
  // A page without a title counts as a failed fetch. After the first and the second failure it
  // tries again, and the third ends the work.
  for (let calls = 1; ; calls++) {
    const page = yield* call('fetch_web', { url: 'https://riverton.example/busy' });
    if (field(page, 'title').length > 0) return yield* scout('riverton:after-rules');
    if (calls > 2) return 'The site is down.';
  }
}

const fromChat = (words: string, brings: string, name: string, instruction: string): OfflineScript => ({
  words,
  brings,
  tool: 'run_playbook',
  answer: (results) => replay(runFromChat(name, instruction), results),
});

const inRun = (instruction: string, work: () => Work): OfflineScript => ({
  words: instruction.toLowerCase(),
  tool: 'web_search',
  answer: (results) => replay(work(), results),
});

export const playbookScripts: readonly OfflineScript[] = [
  fromChat('bid scout', 'a playbook that publishes bids, and skips them the next time', 'Bid scout', SCOUT),
  fromChat('patient scout', 'the same with a tool that fails at first', 'Patient scout', SCOUT_AFTER_RULES),
  inRun(SCOUT, () => scout('riverton')),
  inRun(SCOUT_AFTER_RULES, scoutAfterRules),
];
