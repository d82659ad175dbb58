import { z } from 'zod';

/** One whole address and nothing else. */
export const isEmailAddress = (text: string): boolean => z.regexes.html5Email.test(text);

export const emailAddressSchema = z.email({ pattern: z.regexes.html5Email }).max(320);
