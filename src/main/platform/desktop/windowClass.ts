/** By this a Linux desktop knows that a window belongs to Tavrin's entry among the applications. */
export const WINDOW_CLASS = 'Tavrin';
