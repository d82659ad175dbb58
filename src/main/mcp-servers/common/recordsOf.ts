import { z } from 'zod';

/**
 * A list of records, each read by itself, so that an odd one costs no other. When none of several can be read, the
 * service has changed its form, which must not look like nothing found.
 */
export const recordsOf = <T>(record: z.ZodType<T>) =>
  z
    .array(z.unknown())
    .transform((given) => {
      const records = given.flatMap((one) => record.safeParse(one).data ?? []);
      return { records, count: given.length, unread: given.length - records.length };
    })
    .refine(({ records, count }) => records.length > 0 || count < 2);
