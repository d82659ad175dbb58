import type { ReactNode } from 'react';
import { Navigate, useLocation } from 'react-router';
import { useLibraryEnabled } from '#renderer/shell/useLibraryEnabled.ts';

const SECTIONS: Record<string, string> = { documents: '/artifacts', skills: '/skills' };

/** The library was one page once: each of its sections has a screen of its own now. */
function libraryRedirect(pathname: string, search: string): string | null {
  if (pathname !== '/library') return null;
  const query = new URLSearchParams(search);
  const path = SECTIONS[query.get('section') ?? ''] ?? '/knowledge';
  query.delete('section');
  return `${path}${query.size > 0 ? `?${query}` : ''}`;
}

export function LibraryRedirect({ children }: { children: ReactNode }) {
  const { pathname, search } = useLocation();
  const target = useLibraryEnabled() ? libraryRedirect(pathname, search) : null;
  return target === null ? children : <Navigate to={target} replace />;
}
