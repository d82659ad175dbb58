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
  /** Whether this was done before for the same people, places and accounts, or the owner's own workflow leaves them open. */
  target?: 'known' | 'new' | undefined;
  /** It opens something to others, runs a program or says whose account gets money. */
  isGrave?: boolean | undefined;
  /** It opens an address that the agent wrote itself. The website sees all that stands in it. */
  tellsAWebsite?: boolean | undefined;
  /** Nothing that was allowed in general counts: a secret in it, an earlier try without a known end. */
  asksEachTime?: boolean | undefined;
  /** A step of the workflow that the owner approves in each run, unless he has allowed this message of the workflow. */
  isReviewed?: boolean | undefined;
}

/** What a road hands on whole, so that no fact of it is lost on the way. */
export type ActFacts = Omit<Act, 'effect' | 'asksEachTime'>;

/** What is known of the work at the moment of the call. */
export interface Standing {
  /** Somebody has started this by hand. */
  isOwnerHere: boolean;
  /** A question reaches him, now or later on Home. Left out, it does when he is here. */
  canAsk?: boolean | undefined;
  /** The work has read something that a stranger may have written: it may want what the owner does not. */
  hasOutsideText?: boolean | undefined;
  /**
   * What the owner has allowed: exactly this act, such messages of this workflow to exactly these people, acts of this
   * kind from now on, or everything in this conversation: on a card for any act, or for one that is as grave.
   */
  allowed?: 'this_act' | 'these_people' | 'this_kind' | 'everything' | 'all_such' | undefined;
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
  | 'reviewed_step'
  | 'message_by_itself'
  | 'after_outside_text'
  | 'new_recipient'
  | 'has_consequences';

export interface ActDecision {
  /** `leave`: it would need the owner, and no question reaches him. The act stays undone and waits for him. */
  answer: 'do' | 'ask' | 'leave';
  because: ActReason;
  /** He may allow acts of this kind from now on. */
  mayStand: boolean;
  /** He may let a workflow send such messages to the same people from now on. */
  mayRepeat: boolean;
  /** "Allow everything" does not answer the question. */
  isForced: boolean;
}

const REPEATABLE: ReadonlySet<ActReason> = new Set([
  'reviewed_step',
  'message_by_itself',
  'new_recipient',
  'has_consequences',
]);

/**
 * Whether an agent may do something now. Every road to an act asks here: chats, runs, rooms, the browser, and the lists
 * that tell the owner what will happen. The first rule that applies decides.
 */
export function decideAct(act: Act, standing: Standing): ActDecision {
  const { mayGo, because } = rule(act, standing);
  const { isOwnerHere, canAsk = isOwnerHere } = standing;
  return {
    answer: mayGo ? 'do' : canAsk ? 'ask' : 'leave',
    because,
    mayStand: because === 'has_consequences' || because === 'allowed_before',
    mayRepeat: isForPeople(act) && REPEATABLE.has(because),
    isForced:
      !mayGo && (standing.allowed === 'everything' || !rule(act, { ...standing, allowed: 'all_such' }).mayGo),
  };
}

const isForPeople = ({ reaches }: Act): boolean => reaches === 'people_he_knows' || reaches === 'strangers';

const go = (because: ActReason) => ({ mayGo: true, because });
const ask = (because: ActReason) => ({ mayGo: false, because });

function rule(act: Act, { isOwnerHere, hasOutsideText, allowed, isInRoom }: Standing) {
  const { effect = 'destructive', reaches, target, setsUp } = act;
  const isHarmless = isReadOnlySideEffect(effect) || effect === 'internal_write';

  if (allowed === 'this_act') return go('approved');
  if (setsUp === 'a_change' || (setsUp && hasOutsideText)) return ask('lasting_change');
  if (act.tellsAWebsite && hasOutsideText) return ask('own_address');
  if (act.asksEachTime) return ask('each_time');
  if (allowed === 'these_people' && isForPeople(act) && effect === 'external_send')
    return go('allowed_before');
  if (act.isReviewed) return ask('reviewed_step');
  if (isHarmless && !act.isProposal) return go('harmless');
  if (reaches === 'only_the_owner') return go('to_the_owner');
  // Money is never allowed in general, nor what can't be undone in a room.
  if (effect === 'financial' || (isInRoom && effect === 'destructive')) return ask('each_time');
  // What was allowed for good was not allowed for an hour when nobody looks, nor for a stranger's address.
  if (isForPeople(act) && !isOwnerHere) return ask('message_by_itself');
  if (!allowed) return ask('has_consequences');
  if (reaches === 'strangers' && (hasOutsideText || allowed === 'this_kind')) return ask('new_recipient');
  if (!hasOutsideText || isForPeople(act)) return go('allowed_before');
  // A text that misleads an agent makes use of what was allowed for other people, places and amounts.
  const isMeant = allowed === 'all_such' || (allowed === 'everything' && effect !== 'destructive');
  const isJustAllowed = isMeant && isOwnerHere && reaches !== 'unnamed' && !act.isGrave;
  return isJustAllowed || (target === 'known' && effect !== 'destructive')
    ? go('allowed_before')
    : ask('after_outside_text');
}
