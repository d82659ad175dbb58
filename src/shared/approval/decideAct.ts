import { isReadOnlySideEffect, type SideEffectType } from '../schemas/toolContract.ts';

/** What a call would do. */
export interface Act {
  /** Undefined when nobody declares it: then the worst is assumed. */
  effect: SideEffectType | undefined;
  /** It changes what the owner is looking at, and is shown to him first. */
  isProposal?: boolean | undefined;
  /** It sets up what runs later, enters prompts by itself or widens what agents may do. */
  setsUp?: 'something_new' | 'a_change' | undefined;
  /** Of a message: who gets it. Unnamed are a channel, or whoever wrote. */
  reaches?: 'only_the_owner' | 'people_he_knows' | 'strangers' | 'unnamed' | undefined;
  /** It opens an address that the agent wrote itself. The website sees all that stands in it. */
  tellsAWebsite?: boolean | undefined;
  /** Nothing that was allowed in general counts: a workflow's own approval, a secret in it, an earlier try without a known end. */
  asksEachTime?: boolean | undefined;
}

/** What is known of the work at the moment of the call. */
export interface Standing {
  /** Somebody has started this by hand. */
  isOwnerHere: boolean;
  /** A question reaches him, now or later on Home. Left out, it does when he is here. */
  canAsk?: boolean | undefined;
  /** The work has read something that a stranger may have written. Only counts for what is set up and for addresses. */
  hasOutsideText?: boolean | undefined;
  /** What the owner has allowed: exactly this act, acts of this kind from now on, or everything in this conversation. */
  allowed?: 'this_act' | 'this_kind' | 'everything' | undefined;
  /** Rooms have narrower approvals of a kind. */
  isInRoom?: boolean | undefined;
}

export type ActReason =
  | 'approved'
  | 'harmless'
  | 'to_the_owner'
  | 'allowed_before'
  | 'lasting_change'
  | 'own_address'
  | 'each_time'
  | 'message_by_itself'
  | 'new_recipient'
  | 'has_consequences';

export interface ActDecision {
  /** `leave`: it would need the owner, and no question reaches him. The act stays undone and waits for him. */
  answer: 'do' | 'ask' | 'leave';
  because: ActReason;
  /** He may allow acts of this kind from now on. */
  mayStand: boolean;
  /** "Approve all" does not answer the question. */
  isForced: boolean;
}

const FORCED: ReadonlySet<ActReason> = new Set(['lasting_change', 'each_time', 'message_by_itself']);

/**
 * Whether an agent may do something now. Every road to an act asks here: chats, runs, rooms, the browser, and the lists
 * that tell the owner what will happen. The first rule that applies decides.
 */
export function decideAct(act: Act, standing: Standing): ActDecision {
  const { effect = 'destructive', reaches, setsUp } = act;
  const { isOwnerHere, canAsk = isOwnerHere, hasOutsideText, allowed, isInRoom } = standing;
  const isForPeople = reaches === 'people_he_knows' || reaches === 'strangers';
  const isHarmless = isReadOnlySideEffect(effect) || effect === 'internal_write';

  const answer = (given: ActDecision['answer'], because: ActReason): ActDecision => ({
    answer: given,
    because,
    mayStand: because === 'has_consequences' || because === 'allowed_before',
    isForced: FORCED.has(because),
  });
  const go = (because: ActReason) => answer('do', because);
  const ask = (because: ActReason) => answer(canAsk ? 'ask' : 'leave', because);

  if (allowed === 'this_act') return go('approved');
  if (setsUp === 'a_change' || (setsUp && hasOutsideText)) return ask('lasting_change');
  if (act.tellsAWebsite && hasOutsideText && allowed !== 'everything') return ask('own_address');
  if (act.asksEachTime) return ask('each_time');
  if (isHarmless && !act.isProposal) return go('harmless');
  if (reaches === 'only_the_owner') return go('to_the_owner');
  // Money is never allowed in general, nor what can't be undone in a room.
  if (effect === 'financial' || (isInRoom && effect === 'destructive')) return ask('each_time');
  // What was allowed for good was not allowed for an hour when nobody looks, nor for a stranger's address.
  if (isForPeople && !isOwnerHere) return ask('message_by_itself');
  if (reaches === 'strangers' && allowed === 'this_kind') return ask('new_recipient');
  return allowed ? go('allowed_before') : ask('has_consequences');
}
