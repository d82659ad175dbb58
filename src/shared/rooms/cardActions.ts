import type { ProposedAction } from './cardParts.ts';
import type { RoomCardActionStamp } from './roomRunInputs.ts';

export const MAX_CARD_INSTRUCTION = 2000;

/** What the window does itself when such a button is pressed; no run is started. */
export const CATALOG_ENTRIES = ['reconnect_source', 'grant_web_access', 'set_schedule', 'open_link'] as const;
export type CatalogEntry = (typeof CATALOG_ENTRIES)[number];

export interface CardActionCatalogPick {
  entry: CatalogEntry;
  /** A connection's id, a job's id (for web access and a schedule), or a URL. */
  target: string;
  /** From the application, where the button's label is a model's text: a link's host, a connection's name. */
  targetLabel: string;
}

/** A button of a listed card. A generated one has a `setId`; one that its publisher proposed may have a `fastPath`. */
export interface CardButton extends ProposedAction {
  catalog?: CardActionCatalogPick;
}

/** `needs_ok`: the run waits for the owner's approval or answer. `unconfirmed`: it ended without a report. */
export type CardActionState = 'queued' | 'working' | 'needs_ok' | 'done' | 'not_done' | 'unconfirmed';

export const isCardActionLive = (state: CardActionState): boolean =>
  state === 'queued' || state === 'working' || state === 'needs_ok';

/** The newest press of a button, or typed instruction (`key` is null), on a card. */
export interface CardActionProgress extends Omit<RoomCardActionStamp, 'setId'> {
  runId: string;
  state: CardActionState;
  summary?: string;
  finishedAt?: string;
}
