/**
 * How long a test waits for what must come. At the desk a red test should say so soon; a machine that checks every
 * change is busy, and a test there does not judge its speed.
 */
export const patience = (atTheDeskMs: number): number => (process.env.CI ? 90_000 : atTheDeskMs);

/** For tests of the whole application, whose steps are long. */
export const APPLICATION_PATIENCE_MS = patience(30_000);
