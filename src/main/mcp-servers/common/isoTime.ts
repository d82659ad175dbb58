import { z } from 'zod';

/** A point in time. Calendars want its zone, which callers may leave out. */
export const isoTimeSchema = z
  .string()
  .refine((text) => !Number.isNaN(Date.parse(text)), 'Not a time in ISO 8601')
  .transform((text) => new Date(text).toISOString())
  .describe('ISO 8601, such as 2026-01-06T09:00:00+01:00');
