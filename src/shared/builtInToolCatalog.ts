import { toolFacts, toolsWhere, type ToolSetting } from './tools/index.ts';

export const BUILT_IN_TOOL_CATEGORIES = [
  { id: 'workspace', label: 'Workspace' },
  { id: 'documents', label: 'Documents' },
  { id: 'web', label: 'Web' },
  { id: 'data', label: 'Data and code' },
  { id: 'planning', label: 'Planning' },
  { id: 'connections', label: 'Connections' },
] as const satisfies readonly { id: ToolSetting['category']; label: string }[];

export interface BuiltInToolEntry {
  id: string;
  displayName: string;
  description: string;
  category: ToolSetting['category'];
  /** Exists only while its context is active, and cannot be switched off. */
  contextual: boolean;
}

/** The built-in tools as the owner reads of them. Those without which a run cannot end are not his to choose. */
export const BUILT_IN_TOOL_CATALOG: readonly BuiltInToolEntry[] = toolsWhere(
  ({ setting }) => setting,
).flatMap((id) => {
  const setting = toolFacts(id)?.setting;
  if (!setting) return [];
  const { name, does, category, contextual = false } = setting;
  return { id, displayName: name, description: does, category, contextual };
});
