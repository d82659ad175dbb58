import { z } from 'zod';
import { generateFormula, importExcel } from '#main/documents/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { router, procedure } from './procedure.ts';

/** What the spreadsheet editor cannot do in the window. */
export const spreadsheetRouter = router({
  generateFormula: procedure
    .input(
      z.object({
        prompt: z.string().trim().min(1),
        cellAddress: z.string(),
        activeSheetName: z.string(),
        sheetSnapshot: z.string(),
        workspaceId: z.string().default(DEFAULT_WORKSPACE_ID),
      }),
    )
    .mutation(({ input }) => generateFormula(input)),

  importExcel: procedure.mutation(() => importExcel()),
});
