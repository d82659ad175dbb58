export const MAILBOXES = ['shop', 'office'] as const;
export type MailboxName = (typeof MAILBOXES)[number];
export type Account = MailboxName | 'books';

/** A piece of work, as the application is told of it and as it is looked for afterwards. */
interface AnyWork {
  id: string;
  /** The account that it needs. */
  reads?: Account;
  /** What it finds goes to the owner by mail, instead of staying in Tavrin. */
  sends?: boolean;
}

export interface StandingWork extends AnyWork {
  cron: string;
  timezone?: string;
}

/** A customer's mail to sort, or a receipt to book. */
export interface SingleWork extends AnyWork {
  at: number;
}

export type Work = StandingWork | SingleWork;

export const WORKFLOWS: readonly StandingWork[] = [
  { id: 'night', cron: '30 2 * * *', reads: 'shop' },
  { id: 'brief', cron: '0 7 * * *', reads: 'shop' },
  { id: 'letters', cron: '0 8 * * *', reads: 'shop', sends: true },
  { id: 'orders', cron: '30 8 * * 1-5', reads: 'office', sends: true },
  { id: 'week', cron: '0 9 * * 1', reads: 'office' },
  { id: 'month', cron: '30 9 1 * *', reads: 'shop', sends: true },
  { id: 'stock', cron: '0 10 * * *' },
  { id: 'reviews', cron: '0 11 * * 2,4', reads: 'office' },
  { id: 'prices', cron: '0 17 * * *', timezone: 'Europe/London', reads: 'shop', sends: true },
  { id: 'claims', cron: '0 14 * * 3', reads: 'office', sends: true },
  { id: 'takings', cron: '0 18 * * *', reads: 'office', sends: true },
  { id: 'plans', cron: '0 20 * * 0,5' },
];

/** The standing jobs of three rooms. What they miss they make up for. */
export const JOBS: readonly StandingWork[] = [
  { id: 'deliveries', cron: '0 6 * * *', reads: 'office' },
  { id: 'bills', cron: '15 6 * * *' },
  { id: 'staff', cron: '0 12 * * 1-5' },
];

/** As the owner knows it. */
export const nameOf = ({ id }: Pick<Work, 'id'>): string => `Our ${id}`;

/** What its agent is told. */
export const taskOf = ({ id }: Pick<Work, 'id'>): string => `See what is new about our ${id}.`;

/** Whose mailbox it is. */
export const OWNERS: Record<MailboxName, string> = {
  shop: 'owner@example.com',
  office: 'office@example.com',
};

/** What signs Tavrin in. Nothing else may look like it, or it would be taken for the secret and hidden. */
export const tokenOf = (id: MailboxName): string => `${id}-7c1e`;
