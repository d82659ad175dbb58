import type { ReactNode } from 'react';
import mark from '#renderer/ui/mark.svg';

/** A page that stands before the screens: the mark and one column in the middle of the window. */
export function GatePage({ children }: { children: ReactNode }) {
  return (
    <main className="h-full overflow-auto px-8">
      <div className="mx-auto grid min-h-full w-full max-w-96 content-center justify-items-center py-4 text-center text-balance">
        <img src={mark} alt="Tavrin" className="mb-6 size-14" />
        {children}
      </div>
    </main>
  );
}
