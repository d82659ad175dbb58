/*
 * Gathers the tools that only read: the company lookup defined here, then the search and report
 * tools, all working on the same Books.
 */
import { z } from 'zod';
import { defineTool, type ServerTool } from '../common/serverTool.ts';
import type { Books } from './books.ts';
import { reportTools } from './reportTools.ts';
import { searchTools } from './searchTools.ts';

export const readingTools: ServerTool<Books>[] = [
  defineTool({
    name: 'get_company_info',
    description: 'The name and details of the QuickBooks company that is connected.',
    input: z.object({ params: z.strictObject({}).optional() }),
    isReadOnly: true,
    async run(_, books: Books) {
      // Encoded, so that the id stays one segment of the path.
      const path = `companyinfo/${encodeURIComponent(books.realmId)}`;
      const { CompanyInfo } = await books.ask({ doing: 'reading the company', path, answers: 'CompanyInfo' });
      return { CompanyInfo };
    },
  }),
  ...searchTools,
  ...reportTools,
];
