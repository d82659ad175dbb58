/*
 * Pins down what decideAct answers for an act in a given standing: "do" it, "ask" the owner or
 * "leave" it. The acts and standings below are small building blocks, and the rows of the table
 * combine them by spreading and by the wrappers marked, allowed and room. Each row that does not
 * end in "do" is put to decideAct a second time with a wider permission, to check isForced. The
 * last test covers mayStand, which tells whether a permission can be given for good.
 */
import { expect, test } from 'vitest';
import { decideAct, type Act, type Standing } from './decideAct.ts';

const READS: Act = { effect: 'external_read' };
const SAVES: Act = { effect: 'internal_write' };
const CHANGES: Act = { effect: 'external_write' };
const DELETES: Act = { effect: 'destructive' };
/**
 * No general permission in the table covers a payment: "everything" still leads to a question, and
 * only "this_act" leads to "do".
 */
const PAYS: Act = { effect: 'financial' };
const mail = (reaches: Act['reaches']): Act => ({ effect: 'external_send', reaches });
/**
 * An external write like CHANGES, but the flag outweighs the permission: even under "everything"
 * the rows expect a question, or "leave" when nobody can be asked.
 */
const REPEATS: Act = { ...CHANGES, asksEachTime: true };
/**
 * Saved inside the app, yet not treated like SAVES. Once outside text has been read, it is asked
 * about even under "everything".
 */
const NEW_JOB: Act = { ...SAVES, setsUp: 'something_new' };
/**
 * Names nobody whom it reaches, so after outside text the target decides. At night, under
 * "this_kind", a known target gives "do" and a missing one gives "leave".
 */
const POST = mail('unnamed');
/**
 * By its effect a mere read, which becomes a question only when outside text was read before,
 * since the address itself can carry that text out.
 */
const OWN_ADDRESS: Act = { ...READS, tellsAWebsite: true };

const here: Standing = { isOwnerHere: true };
/** Started by an event: the question waits on Home. */
const later: Standing = { isOwnerHere: false, canAsk: true };
/**
 * Nobody is here and no question can wait, so rows with this standing expect "do" or "leave" and
 * never "ask".
 */
const away: Standing = { isOwnerHere: false };
/**
 * The owner is here, but a helper cannot put a question to him. What would be asked about under
 * `here` is left undone.
 */
const helper: Standing = { isOwnerHere: true, canAsk: false };
/**
 * The wrappers return copies, so the shared standings stay unchanged from row to row. Each sets
 * one field, and the order of nesting does not matter.
 */
const marked = (standing: Standing): Standing => ({ ...standing, hasOutsideText: true });
/**
 * There is only one permission at a time: wrapping again replaces the earlier one. The check of
 * isForced below relies on this.
 */
const allowed = (standing: Standing, what: Standing['allowed']): Standing => ({ ...standing, allowed: what });
const room = (standing: Standing): Standing => ({ ...standing, isInRoom: true });

// Many rows differ from a neighbour in a single field, and "the same" in a title refers to the
// rows just above, so moving a row can make titles misleading. A change to a new target under
// "everything", for instance, expects "do", and with isGrave added it expects "ask".
test.each<[string, Act, Standing, string]>([
  ['reading', READS, marked(away), 'do'],
  ['saving a document', SAVES, marked(away), 'do'],
  ['an edit of the page that he has open', { ...SAVES, isProposal: true }, here, 'ask'],
  ['a change outside', CHANGES, here, 'ask'],
  ['a change outside by a helper', CHANGES, helper, 'leave'],
  ['a change outside after an event', CHANGES, later, 'ask'],
  ['a change outside at night', CHANGES, away, 'leave'],
  ['a change that is always allowed, at night', CHANGES, allowed(away, 'this_kind'), 'do'],
  ['what nobody describes', { effect: undefined }, here, 'ask'],
  ['a deletion that is always allowed', DELETES, allowed(here, 'this_kind'), 'do'],
  ['the same in a room', DELETES, allowed(room(here), 'this_kind'), 'ask'],
  ['a payment after "approve all"', PAYS, allowed(here, 'everything'), 'ask'],
  ['a payment that was approved to the cent, at night', PAYS, allowed(room(away), 'this_act'), 'do'],

  ['a mail to the owner at night', mail('only_the_owner'), marked(away), 'do'],
  ['a mail to a customer', mail('people_he_knows'), here, 'ask'],
  ['a mail to a customer, always allowed', mail('people_he_knows'), allowed(marked(here), 'this_kind'), 'do'],
  ['the same by a helper', mail('people_he_knows'), allowed(helper, 'this_kind'), 'do'],
  ['the same after an event', mail('people_he_knows'), allowed(later, 'everything'), 'ask'],
  ['the same at night', mail('people_he_knows'), allowed(away, 'everything'), 'leave'],
  ['a mail to a new address, always allowed', mail('strangers'), allowed(room(here), 'this_kind'), 'ask'],
  ['a mail to a new address after "approve all"', mail('strangers'), allowed(here, 'everything'), 'do'],
  ['a post to a channel, always allowed, at night', POST, allowed(away, 'this_kind'), 'do'],
  [
    'a mail that the workflow may write to its people, at night',
    mail('people_he_knows'),
    allowed(marked(away), 'these_people'),
    'do',
  ],
  [
    'the same from a step that is approved in each run',
    { ...mail('strangers'), isReviewed: true },
    allowed(away, 'these_people'),
    'do',
  ],
  [
    'another mail from such a step',
    { ...mail('strangers'), isReviewed: true },
    allowed(here, 'everything'),
    'ask',
  ],
  ['a payment to such people', { ...PAYS, reaches: 'strangers' }, allowed(away, 'these_people'), 'leave'],

  [
    'a mail to a new address after "approve all" and a page',
    mail('strangers'),
    allowed(marked(here), 'everything'),
    'ask',
  ],
  [
    'a post to a new channel after a mail',
    { ...POST, target: 'new' },
    allowed(marked(here), 'this_kind'),
    'ask',
  ],
  ['a post to a known one, at night', { ...POST, target: 'known' }, allowed(marked(away), 'this_kind'), 'do'],
  ['an answer to whoever wrote, at night', POST, allowed(marked(away), 'this_kind'), 'leave'],
  ['a deletion after a mail, at night', DELETES, allowed(marked(away), 'this_kind'), 'leave'],
  [
    'a transfer to a new account, at night',
    { ...CHANGES, target: 'new' },
    allowed(marked(away), 'this_kind'),
    'leave',
  ],
  ['the same with him there', { ...CHANGES, target: 'new' }, allowed(marked(here), 'this_kind'), 'ask'],
  ['the same after "approve all"', { ...CHANGES, target: 'new' }, allowed(marked(here), 'everything'), 'do'],
  [
    'the same where it opens something to others',
    { ...CHANGES, target: 'new', isGrave: true },
    allowed(marked(here), 'everything'),
    'ask',
  ],
  ['a deletion after "approve all" and a mail', DELETES, allowed(marked(here), 'everything'), 'ask'],
  ['a deletion after "approve all" on another', DELETES, allowed(marked(here), 'all_such'), 'do'],
  [
    'a row in the same table, at night',
    { ...CHANGES, target: 'known' },
    allowed(marked(away), 'this_kind'),
    'do',
  ],
  [
    'a deletion in the same, with him there',
    { ...DELETES, target: 'known' },
    allowed(marked(here), 'this_kind'),
    'ask',
  ],

  ['a new job', NEW_JOB, here, 'do'],
  ['a new job after a mail was read', NEW_JOB, allowed(marked(here), 'everything'), 'ask'],
  ['a new job after a mail was read, at night', NEW_JOB, marked(away), 'leave'],
  ['a changed workflow', { ...SAVES, setsUp: 'a_change' }, allowed(here, 'everything'), 'ask'],
  ['an address of its own making', OWN_ADDRESS, here, 'do'],
  ['the same after a page was read', OWN_ADDRESS, marked(here), 'ask'],
  ['the same after "approve all"', OWN_ADDRESS, allowed(marked(here), 'everything'), 'ask'],
  ['the same at night', OWN_ADDRESS, allowed(marked(away), 'this_kind'), 'leave'],
  ['a repetition without a known end', REPEATS, allowed(here, 'everything'), 'ask'],
  ['the same at night', REPEATS, allowed(away, 'everything'), 'leave'],
])('%s', (_, act, standing, answer) => {
  const decision = decideAct(act, standing);
  expect(decision.answer).toBe(answer);
  // Works out whether permission for all such acts would settle the matter. For the deletion after
  // "approve all" and a mail, the standing already holds "everything", so this is false without a
  // second call and isForced must be true.
  const mayAllowAll =
    standing.allowed !== 'everything' && decideAct(act, allowed(standing, 'all_such')).answer === 'do';
  // Where the act is simply done there is no question to force, so isForced is left open for those
  // rows.
  if (answer !== 'do') expect(decision.isForced).toBe(!mayAllowAll);
});

test('only what may be repeated unseen can be allowed for good', () => {
  const mayStand = (act: Act, standing: Standing) => decideAct(act, standing).mayStand;
  expect([mayStand(CHANGES, room(here)), mayStand(PAYS, room(here))]).toEqual([true, false]);
  // The offer is made while no permission exists yet. Once "this_kind" is given it is gone, since
  // the table shows that a mail to strangers in a room is asked about all the same.
  expect(mayStand(mail('strangers'), room(here))).toBe(true);
  expect(mayStand(mail('strangers'), allowed(room(here), 'this_kind'))).toBe(false);
});
