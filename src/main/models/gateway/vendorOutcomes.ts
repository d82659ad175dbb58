import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';

/** Whether the last call to each vendor was answered, since the start. */
const answered = new Map<string, boolean>();

export const vendorNameOf = (model: string): string => getCatalogEntry(model)?.provider ?? '';

export const noteOutcome = (model: string, hasAnswered: boolean): void =>
  void answered.set(vendorNameOf(model), hasAnswered);

/** Undefined for one that nobody has called yet. */
export const hasAnsweredLast = (vendor: string): boolean | undefined => answered.get(vendor);
