/*
 * Checks a search and hands it to the global search service; an empty query passes, an empty
 * workspace id does not.
 */
import { z } from 'zod';
import { globalSearch } from '#main/services/index.ts';
import { procedure, router } from './procedure.ts';

/**
 * There are no defaults, so a caller must send all three fields.
 */
const SearchSchema = z.object({
  query: z.string().max(500),
  workspaceId: z.string().min(1),
  limitPerType: z.number().int().min(1).max(50),
});

export const searchRouter = router({
  /** The command palette's search through a workspace. */
  globalSearch: procedure.input(SearchSchema).query(({ input }) => globalSearch(input)),
});
