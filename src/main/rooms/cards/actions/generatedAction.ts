import { z } from 'zod';
import type { CatalogEntry, RoomResultStatus } from '#shared/rooms/index.ts';

export const MAX_ACTIONS = 3;
export const MAX_LABEL_CHARS = 40;

/** Stands in `expectedTools` for everything that the application can do without a connection. */
export const BUILTIN_TOOL_CLAIM = 'tavrin';

/** Such a card gets no buttons, and does not count as open. */
export const CARD_ACTIONS_SKIPPED_STATUSES: ReadonlySet<RoomResultStatus> = new Set([
  'sending',
  'unconfirmed',
  'completed',
  'deferred',
] as const);

export interface CatalogOption {
  target: string;
  label: string;
}

/** An entry without options is left out. */
export type ActionCatalog = Partial<Record<CatalogEntry, CatalogOption[]>>;

const orElse = <Schema extends z.ZodType>(schema: Schema, fallback: z.output<Schema>) =>
  schema.nullish().transform((value) => value ?? fallback);

/** Lenient, so that one faulty candidate is dropped by a rule and does not take the others with it. */
const candidateSchema = z.object({
  label: orElse(z.string(), ''),
  objective: orElse(z.string(), ''),
  grounding: orElse(z.string(), ''),
  expectedTools: orElse(z.array(z.string()), []),
  primary: z.boolean().nullish(),
  catalog: z.object({ entry: z.string(), target: orElse(z.string(), '') }).nullish(),
});
export type CandidateAction = z.infer<typeof candidateSchema>;

export const generatorOutputSchema = z.object({
  actions: z.array(candidateSchema),
  preWork: orElse(z.array(z.unknown()), []),
  rejected: orElse(z.array(z.unknown()), []),
});

export interface KeptAction extends Omit<CandidateAction, 'primary' | 'catalog'> {
  key: string;
  primary: boolean;
  catalog?: { entry: CatalogEntry; target: string };
}

export interface DroppedAction {
  label: string;
  rule: string;
  detail: string;
}
