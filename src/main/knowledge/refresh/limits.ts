/** Shorter texts are not worth a model call. */
export const MIN_CONTENT_CHARS = 20;
export const KNOWLEDGE_EXTRACT_CONCURRENCY = 6;
/** Written in one transaction: few enough not to hold the main loop up. */
export const SOURCES_PER_ROUND = 18;
/** The extractor is asked for five. */
export const MAX_ENTITIES_PER_SOURCE = 10;

export const MAX_SOURCES_PER_REFRESH = 200;
export const MAX_PAGES_PER_REFRESH = 20;

export const MAX_DOCS_PER_REBUILD = 100;
export const MAX_ARTIFACTS_PER_REBUILD = 80;
export const MAX_CHATS_PER_REBUILD = 60;
/** The further entities of a build get the page that needs no model. */
export const MAX_PROSE_PAGES_PER_REBUILD = 60;

export const CO_OCCURS = 'co_occurs';
export const MAX_COOCCURRENCE_PER_ENTITY = 6;
export const MIN_COOCCURRENCE_WEIGHT = 2;
