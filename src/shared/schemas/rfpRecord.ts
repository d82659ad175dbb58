import { z } from 'zod';

const text = z.string().nullish();
const texts = z.array(z.string()).default([]);

/** One public solicitation. It keeps no copy of the source's row, so that many fit into a tool's result. */
export const RfpRecordSchema = z.object({
  sourceId: z.string(),
  /** The source's own key. */
  externalId: z.string(),
  title: z.string(),
  agency: text,
  /** rfp, rfi, grant, sources_sought, or a kind of the source's own. */
  type: text,
  solicitationNumber: text,
  /** ISO 8601, like the deadline. */
  postedDate: text,
  responseDeadline: text,
  naicsCodes: texts,
  setAside: text,
  /** The record's page at the source. */
  url: z.url(),
  /** The issuer's own link as an aggregator gives it, which proves nothing. */
  sourceUrl: z.url().nullish(),
  /** The aggregator's listing. People are shown the other two links first. */
  discoveryUrl: z.url().nullish(),
  summary: text,
  /** In US dollars. */
  estimatedValue: z.number().nullish(),
  locations: texts,
  attachmentUrls: texts,
  contactEmail: text,
  pscCodes: texts,
});
