import { useEffect, useState, type ReactNode } from 'react';
import mark from '#renderer/ui/mark.svg';

const CEREMONY_MS = 1750;

/** Covers the first start with the mark for a moment, while the screens load beneath it. */
export function WelcomeCeremony({ children }: { children: ReactNode }) {
  const [playing, setPlaying] = useState(shouldPlayWelcome);

  useEffect(() => {
    if (!playing) return;
    const timer = setTimeout(() => {
      try {
        localStorage.setItem(WELCOME_FLAG, '1');
      } catch {
        // It plays once more next time.
      }
      setPlaying(false);
    }, CEREMONY_MS);
    return () => clearTimeout(timer);
  }, [playing]);

  return (
    <>
      {children}
      {playing && (
        <div
          aria-hidden
          data-testid="welcome"
          className="welcome-cover fixed inset-0 z-100 grid place-items-center bg-rail"
        >
          <div className="welcome-glow absolute size-120 rounded-full bg-[radial-gradient(closest-side,var(--rail-selected),transparent)]" />
          <img src={mark} alt="" className="welcome-mark relative size-24" />
        </div>
      )}
    </>
  );
}

export const WELCOME_FLAG = 'tavrin.welcomeCeremonySeen';

/** Once for each installation, and never for owners who asked their system for less motion. */
function shouldPlayWelcome(): boolean {
  if (typeof window === 'undefined') return false;
  try {
    return (
      !window.matchMedia('(prefers-reduced-motion: reduce)').matches &&
      window.localStorage.getItem(WELCOME_FLAG) === null
    );
  } catch {
    return false;
  }
}
