/**
 * Why work that should go on by itself does not. Each cause but the last ends by itself or by what the owner does about
 * it, and the work goes on without being told. Only work that has failed again and again waits for the owner's word.
 */
export type HoldCause =
  /** An account that is signed out, broken or gone. Its id is the connection's. */
  | 'connection'
  /** The workspace's monthly budget. */
  | 'budget'
  /** A room's monthly budget. Its id is the room's. */
  | 'room_budget'
  /** No model answers: no key, no credit, or trouble at the vendor. */
  | 'model'
  /** Something else that the work needs is missing, such as a file or an agent. */
  | 'missing'
  | 'failures';

export interface Hold {
  cause: HoldCause;
  causeId: string;
  /** For the owner, in plain words: what is in the way. */
  reason: string;
  since: string;
}

/** Where the owner ends a cause. Null where the work itself is the place. */
export function remedyOf({ cause }: Pick<Hold, 'cause'>): { label: string; href: string } | null {
  switch (cause) {
    case 'connection':
      return { label: 'Sign in again', href: '/settings?section=connections' };
    case 'budget':
      return { label: 'Raise the budget', href: '/settings?section=cost_usage&focus=budget' };
    case 'model':
      return { label: 'Check the model key', href: '/settings?section=credentials' };
    default:
      return null;
  }
}
