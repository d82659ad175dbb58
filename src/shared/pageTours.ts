/** The guided walks over the window's pages, each shown once. */
export const PAGE_TOUR_IDS = ['home', 'programs', 'room', 'knowledge', 'documents', 'studio'] as const;
export type PageTourId = (typeof PAGE_TOUR_IDS)[number];

/** The application setting that holds "true" once a tour was seen. */
export const pageTourSettingKey = (id: PageTourId): string => `pageTour.${id}.seen`;

/** The application setting that tells that installations older than the tours have been looked at. */
export const PAGE_TOURS_GRANDFATHERED_KEY = 'pageTours.grandfathered';
