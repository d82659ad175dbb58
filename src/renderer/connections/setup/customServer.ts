import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';

/** Stands in the catalog for a server that the owner describes by hand. */
export const CUSTOM_TEMPLATE: CatalogEntry = {
  id: '__custom__',
  name: 'Custom server',
  description: 'Custom MCP server',
  skill: 'custom',
  trust: 'community',
  permissions: {},
  icon: 'server',
};

export const isCustom = (entry: CatalogEntry): boolean => entry.id === CUSTOM_TEMPLATE.id;

/** A variable of a local server, or a header of a remote one. */
export interface NamedValue {
  name: string;
  value: string;
  /** What refers to the stored value, which the window never sees. It holds while nothing is typed. */
  stored?: string;
}

export interface CustomServer {
  transport: 'stdio' | 'http';
  command: string;
  /** On one line. */
  args: string;
  url: string;
  env: NamedValue[];
  headers: NamedValue[];
}

const toRows = (values: Record<string, string>): NamedValue[] =>
  Object.entries(values).map(([name, stored]) => ({ name, value: '', stored }));

const fromRows = (rows: NamedValue[]): Record<string, string> =>
  Object.fromEntries(
    rows
      .filter(({ name }) => name.trim())
      .map(({ name, value, stored = '' }) => [name.trim(), value.trim() || stored]),
  );

/** What the form starts with: the connection that is edited, else what the entry suggests. */
export function toCustomServer(entry: CatalogEntry, config?: ConnectionConfig): CustomServer {
  const local = config?.transport === 'stdio' ? config : undefined;
  const url = config && 'url' in config ? config.url : undefined;
  return {
    transport: url === undefined ? 'stdio' : 'http',
    command: local?.command ?? entry.command ?? '',
    args: (local?.args ?? entry.args ?? []).join(' '),
    url: url ?? '',
    env: toRows(local?.env ?? {}),
    headers: toRows(config?.transport === 'http' ? config.headers : {}),
  };
}

/** Why a form is not sent. */
export interface FormProblem {
  /** Of the field that it is about. */
  key?: string;
  text: string;
}

export function customServerProblem({ transport, command, url }: CustomServer): FormProblem | undefined {
  if (transport === 'stdio')
    return command.trim() ? undefined : { key: 'command', text: 'Command is required' };
  return url.trim() ? undefined : { key: 'url', text: 'URL is required' };
}

/** Keeps of the `previous` configuration whatever the form does not show or the owner did not touch. */
export function toCustomConfig(server: CustomServer, previous?: ConnectionConfig): ConnectionConfig {
  if (server.transport === 'stdio') {
    const args = splitArguments(server.args, previous?.transport === 'stdio' ? previous.args : []);
    return { transport: 'stdio', command: server.command.trim(), args, env: fromRows(server.env) };
  }
  const url = server.url.trim();
  if (previous?.transport === 'remote') return { ...previous, url };
  return { transport: 'http', url, headers: fromRows(server.headers) };
}

/** A line has no quoting, so an argument with a space in it is known by having been one before. */
function splitArguments(line: string, previous: string[]): string[] {
  if (line === previous.join(' ')) return previous;
  const whole = previous.filter((one) => one.includes(' ')).toSorted((a, b) => b.length - a.length);
  const args: string[] = [];
  for (let rest = line.trimStart(); rest !== '';) {
    const padded = `${rest} `;
    const next = whole.find((one) => padded.startsWith(`${one} `)) ?? padded.slice(0, padded.indexOf(' '));
    args.push(next);
    rest = rest.slice(next.length).trimStart();
  }
  return args;
}
