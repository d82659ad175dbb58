import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';

/** Everything that an application has written which holds one of the texts: its database, its log, its window's profile. */
export function filesThatHold(dataDir: string, texts: readonly string[]): string[] {
  const files = readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile())
    .map((file) => join(file.parentPath, file.name));
  // Or the search would be of nothing.
  expect(files.map((file) => file.slice(dataDir.length))).toEqual(
    expect.arrayContaining(['/workspaces/default/workspace.db', '/logs/app.log']),
  );
  return files.filter((file) => {
    const content = readFileSync(file);
    return texts.some((text) => content.includes(text));
  });
}
