/**
 * Why work that should go on by itself does not. Each cause but the last two ends by itself or by what the owner does about
 * it, and the work goes on without being told. What was missed, or has failed again and again, waits for the owner's word.
 */
export type HoldCause =
  /** An account that is signed out, broken or gone. Its id is the connection's. */
  | 'connection'
  /** The service behind an account that does not answer, perhaps for want of a network. Its id is the connection's. */
  | 'service'
  /** The workspace's monthly budget. */
  | 'budget'
  /** A room's monthly budget. Its id is the room's. */
  | 'room_budget'
  /** No model answers: no key, no credit, or trouble at the vendor. */
  | 'model'
  /** Something else that the work needs is missing, such as a file or an agent. */
  | 'missing'
  /** It was due while Tavrin was closed or the computer asleep, and may no longer be wanted. */
  | 'missed'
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
    case 'service':
      return { label: 'Check the connection', href: '/settings?section=connections' };
    case 'budget':
      return { label: 'Raise the budget', href: '/settings?section=cost_usage&focus=budget' };
    case 'model':
      return { label: 'Check the model key', href: '/settings?section=credentials' };
    default:
      return null;
  }
}

/** When held work goes on: it does so by itself, unless it has failed. */
export function endOf({ cause }: Pick<Hold, 'cause'>): string {
  switch (cause) {
    case 'connection':
      return 'once the account works again';
    case 'service':
      return 'once it answers again';
    case 'budget':
    case 'room_budget':
      return 'next month, or once you raise the budget';
    case 'model':
      return 'once a model answers again';
    case 'missing':
      return 'once that is mended';
    case 'missed':
    case 'failures':
      return 'once you say so';
  }
}
