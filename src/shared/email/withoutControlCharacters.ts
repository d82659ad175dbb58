/** A header's text as one line, without what could hide its words or turn them round. */
export const withoutControlCharacters = (text: string): string =>
  text.replace(/[\t\n\r\u0085\u2028\u2029]+/g, ' ').replace(/[\p{Cc}\u202A-\u202E\u2066-\u2069]/gu, '');
