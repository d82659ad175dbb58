import { isRecord, textOf } from '#shared/isRecord.ts';

/** Whether a call was not made because the owner said no. The runtime words it like this. */
export const isDeclined = (result: unknown): boolean =>
  isRecord(result) && textOf(result.error)?.includes('was rejected by the user') === true;
