/*
 * Describes a person in Graph's answers and writes them as "Name <address>", or as whichever of
 * the two is there, or as an empty text.
 */
import { z } from 'zod';

const nullishText = z.string().nullish();

/** A person as Graph writes them. */
export const recipientSchema = z.object({
  emailAddress: z.object({ name: nullishText, address: nullishText }).nullish(),
});
export type EmailAddress = z.infer<typeof recipientSchema>['emailAddress'];

export function formatEmailAddress(email: EmailAddress): string {
  const { name, address } = email ?? {};
  return name && address ? `${name} <${address}>` : address || name || '';
}
