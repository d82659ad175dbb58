import type { NavItem } from './items.ts';

/** How well an entry fits an address; 0 when it does not. */
function fit(item: NavItem, pathname: string, search: string): number {
  const [itemPath = '', itemQuery = ''] = item.path.split('?');
  const covers = pathname === itemPath || (itemPath !== '/' && pathname.startsWith(`${itemPath}/`));
  if (!covers) return 0;
  const length = itemPath.length * 2;
  if (!itemQuery) return length;
  const query = new URLSearchParams(search);
  const sameQuery = [...new URLSearchParams(itemQuery)].every(([key, value]) => query.get(key) === value);
  return sameQuery ? length + 1 : length - 1;
}

/** The entry that stands for an address: the one that covers most of it. */
export function activeNavigationId(
  items: readonly NavItem[],
  pathname: string,
  search: string,
): string | null {
  let best: { id: string; fit: number } | null = null;
  for (const item of items) {
    const itemFit = fit(item, pathname, search);
    if (itemFit > (best?.fit ?? 0)) best = { id: item.id, fit: itemFit };
  }
  return best?.id ?? null;
}
