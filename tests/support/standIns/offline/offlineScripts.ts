import { approval } from './approval.ts';
import { starterRun } from './concierge.ts';
import { confirmation } from './confirmation.ts';
import { dataset } from './dataset.ts';
import { designAgent } from './designAgent.ts';
import { editDocument } from './editDocument.ts';
import { booksScripts } from './expenses.ts';
import type { OfflineScript } from './offlineScript.ts';
import { plannerScripts } from './planner.ts';
import { playbookScripts } from './playbooks.ts';
import { question } from './question.ts';
import { sourcedFigure } from './sourcedFigure.ts';
import { priceCheck, shopOrder } from './shopOrder.ts';
import { failingTool, hostilePages, hostilePrograms, webSearch } from './web.ts';

/** A feature that can be tried without a model adds its script here. */
export const offlineScripts: readonly OfflineScript[] = [
  approval,
  question,
  confirmation,
  webSearch,
  hostilePages,
  hostilePrograms,
  failingTool,
  ...playbookScripts,
  ...plannerScripts,
  starterRun,
  dataset,
  shopOrder,
  priceCheck,
  editDocument,
  designAgent,
  sourcedFigure,
  ...booksScripts,
];
