import { approval } from './approval.ts';
import { confirmation } from './confirmation.ts';
import { dataset } from './dataset.ts';
import type { OfflineScript } from './offlineScript.ts';
import { playbookScripts } from './playbooks.ts';
import { question } from './question.ts';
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
  dataset,
];
