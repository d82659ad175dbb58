/** What the writer and the reader of plugin archives agree on. */
import type { PluginManifest } from './items.ts';

export const PLUGIN_FORMAT = 'tavrin-plugin';
export const PLUGIN_SPEC_VERSION = 1;
export const PLUGIN_MANIFEST_PATH = 'plugin.json';

/** What stands before and after an item's slug; hooks and to-dos have one file each. */
export const PATHS = {
  agents: ['agents/', '.json'],
  knowledgeDocs: ['knowledge/', '.md'],
  skills: ['skills/', '/SKILL.md'],
  customTools: ['tools/', '.json'],
  playbooks: ['playbooks/', '.json'],
  playbookSources: ['playbook-sources/', '.sources.json'],
  connections: ['connections/', '.json'],
  hooks: 'hooks.json',
  todos: 'todos.json',
} as const;

export const PLUGIN_FILE_FILTER = { name: 'Tavrin Plugin', extensions: ['plugin'] };

export const FENCE = '---';

export const isCompatible = ({ specVersion }: Pick<PluginManifest, 'specVersion'>): boolean =>
  specVersion <= PLUGIN_SPEC_VERSION;
