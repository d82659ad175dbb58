/**
 * A pasted key as its service knows it. No key has blanks in it, but what is copied from a mail or a PDF may: visible
 * ones, line breaks and others.
 */
export const withoutBlanks = (key: string): string => key.replace(/[\s\p{Cf}]+/gu, '');
