/** Lower-case letters, digits and hyphens, at most 60 of them; `fallback` when nothing is left. */
export const slugify = (name: string, fallback = 'item'): string =>
  name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 60)
    .replace(/^-|-$/g, '') || fallback;
