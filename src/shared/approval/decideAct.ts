import { isReadOnlySideEffect, type SideEffectType } from '../schemas/toolContract.ts';

/** What a call would do. */
export interface Act {
  /** Undefined when nobody declares it: then the worst is assumed. */
  effect: SideEffectType | undefined;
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
  /** Somebody has started this by hand and could answer now. */
  isOwnerHere: boolean;
  /** The work has read something that a stranger may have written. */
  hasOutsideText: boolean;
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
  | 'message_to_others'
  | 'has_consequences';

export interface ActDecision {
  /** `leave`: it would need the owner, and he is not there. The act stays undone and waits for him. */
  answer: 'do' | 'ask' | 'leave';
  because: ActReason;
  /** He may allow acts of this kind from now on. */
  mayStand: boolean;
}

const LASTING_APPROVALS: readonly SideEffectType[] = ['external_write', 'external_send'];

/**
 * Whether an agent may do something now. Every road to an act asks here: chats, runs, rooms, the browser, and the lists
 * that tell the owner what will happen. The first rule that applies decides.
 */
export function decideAct(act: Act, standing: Standing): ActDecision {
  const { effect = 'destructive', reaches, setsUp } = act;
  const { isOwnerHere, hasOutsideText, allowed, isInRoom = false } = standing;
  const isForOthers = reaches !== undefined && reaches !== 'only_the_owner';
  const isKindAllowable = !isInRoom || LASTING_APPROVALS.includes(effect);

  const go = (because: ActReason): ActDecision => ({ answer: 'do', because, mayStand: false });
  const ask = (because: ActReason, mayStand = false): ActDecision => ({
    answer: isOwnerHere ? 'ask' : 'leave',
    because,
    mayStand,
  });

  if (allowed === 'this_act') return go('approved');
  if (setsUp === 'a_change' || (setsUp && hasOutsideText)) return ask('lasting_change');
  if (act.tellsAWebsite && hasOutsideText && allowed !== 'everything') return ask('own_address');
  if (act.asksEachTime) return ask('each_time');
  if (isReadOnlySideEffect(effect) || effect === 'internal_write') return go('harmless');
  if (reaches === 'only_the_owner') return go('to_the_owner');
  // What was allowed for good was not allowed for a stranger's address, nor for an hour when nobody looks.
  if (isForOthers && !isOwnerHere && reaches !== 'unnamed') return ask('message_to_others');
  if (reaches === 'strangers' && allowed !== 'everything') return ask('message_to_others');
  if (allowed && isKindAllowable) return go('allowed_before');
  return ask('has_consequences', isKindAllowable);
}
