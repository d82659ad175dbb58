export const WELCOME_FLAG = 'tavrin.welcomeCeremonySeen';

/** Once for each installation, and never for owners who asked their system for less motion. */
export function shouldPlayWelcome(): boolean {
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
