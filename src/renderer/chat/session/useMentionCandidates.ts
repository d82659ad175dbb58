/*
 * Turns the rows of six workspace queries into items of one common shape, sorted into seven lists.
 * The text only switches the queries on; nothing here filters by what is typed after the
 * character. Each result passes through a reader defined at module level, and the knowledge
 * documents are then split in two.
 */
import { useMemo } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { isGuideline } from '#shared/knowledge/knowledgeDocs.ts';
import type { MentionItem } from '../composer/mentions.ts';

type Read<Row> = (row: Row) => MentionItem;

/**
 * Gives an empty list while there is no data. The memo holds only if `read` is the same function
 * on each render, so an inline reader would build a new array every time.
 */
const useItems = <Row>(rows: readonly Row[] | undefined, read: Read<Row>): MentionItem[] =>
  useMemo(() => (rows ?? []).map(read), [rows, read]);

interface Named {
  id: string;
  name: string;
}

const named =
  (type: MentionItem['type']): Read<Named> =>
  ({ id, name }) => ({ type, id, name });
const readPlaybook = named('playbook');
const readSkill = named('skill');
const readArtifact = named('artifact');
const readAgent: Read<Named & { role: string }> = ({ id, name, role }) => ({
  type: 'agent',
  id,
  name,
  detail: role,
});
const readTodo: Read<{ id: string; title: string }> = ({ id, title }) => ({ type: 'todo', id, name: title });

interface Paper {
  id: string;
  title: string;
  folder: string;
}
/**
 * The folder decides the type here, and the two filters below rely on it: each document lands in
 * exactly one of their lists.
 */
const readPaper: Read<Paper> = ({ id, title, folder }) => ({
  type: isGuideline({ folder }) ? 'guideline' : 'context_file',
  id,
  name: title,
});
const guidelinesOf = (papers: MentionItem[]) => papers.filter(({ type }) => type === 'guideline');
const contextFilesOf = (papers: MentionItem[]) => papers.filter(({ type }) => type === 'context_file');

const withoutFolders = (rows: (Named & { type: string })[]) => rows.filter(({ type }) => type !== 'folder');

/** Everything of the workspace that a message can refer to. It is read when the text has a character that asks for it. */
export function useMentionCandidates(text: string) {
  const workspaceId = useActiveProjectId();
  // Matches anywhere, so "a@b" switches the queries on too. With neither character they don't
  // fetch, though rows already cached are still returned.
  const wanted = { enabled: /[@#]/.test(text) };
  const agents = api.agents.list.useQuery({ workspaceId }, wanted);
  const playbooks = api.playbooks.list.useQuery({ workspaceId }, wanted);
  const papers = api.knowledgeDocs.list.useQuery({ workspaceId, active: true }, wanted);
  const skills = api.skills.list.useQuery({ workspaceId }, wanted);
  const artifacts = api.artifacts.list.useQuery({ workspaceId }, { ...wanted, select: withoutFolders });
  const todos = api.todos.list.useQuery({ workspaceId, accepted: true }, wanted);
  const knowledge = useItems(papers.data, readPaper);
  const mentionGuidelines = useMemo(() => guidelinesOf(knowledge), [knowledge]);
  const mentionContextFiles = useMemo(() => contextFilesOf(knowledge), [knowledge]);
  return {
    mentionAgents: useItems(agents.data, readAgent),
    mentionPlaybooks: useItems(playbooks.data, readPlaybook),
    mentionGuidelines,
    mentionSkills: useItems(skills.data, readSkill),
    mentionArtifacts: useItems(artifacts.data, readArtifact),
    mentionTodos: useItems(todos.data, readTodo),
    mentionContextFiles,
  };
}
