/** How Home puts its cards in order, and how long it keeps them. */
export const feedRankConfig = () => ({
  /** The cards that one pass shows to the model. */
  batchSize: 120,
  /** "observe" only logs what the model says. */
  mode: process.env.TAVRIN_FEED_RANK_MODE === 'observe' ? ('observe' as const) : ('tiered' as const),
  /** The order then follows from the cards themselves and from what the owner reads. */
  disabled: process.env.TAVRIN_DISABLE_FEED_RANK === '1',
  /** Less than the time between two looks at what waits for the owner, or the pass would never come. */
  debounceMs: 5000,
  /** Between passes that nobody asked for. */
  pauseMs: 5 * 60_000,
  coolDownMs: 15 * 60_000,
  profileWindowDays: 60,
  /** Only for cards that the owner has dealt with. */
  archiveAfterDays: 30,
});
