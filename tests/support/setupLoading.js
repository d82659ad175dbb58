// Finds the project's own modules by their names alone. A test file loads over a thousand of them, through ten
// thousand imports; the runner would look each one up and report it to its main process. Plain JavaScript, so that
// a process whose modules are all in the compile cache never loads the compiler of types.
import { registerHooks } from 'node:module';

const root = new URL('../../', import.meta.url).href;
const packages = new Map();

registerHooks({
  resolve(specifier, context, nextResolve) {
    // The runner gives a test file a new address each time, under which no cache would know it.
    if (specifier.includes('.ts%3Fvitest=')) {
      const found = nextResolve(specifier, context);
      return { ...found, url: found.url.replace(/\?vitest=\d+$/, '') };
    }
    const { parentURL = '', conditions } = context;
    const isOwn = parentURL.startsWith(root) && !parentURL.includes('/node_modules/');
    if (!isOwn || conditions.includes('require')) return nextResolve(specifier, context);
    if (specifier.endsWith('.ts')) {
      return { url: addressOf(specifier, parentURL), format: 'module-typescript', shortCircuit: true };
    }
    if (/^[./#]|:/.test(specifier)) return nextResolve(specifier, context);
    const known = packages.get(specifier) ?? { ...nextResolve(specifier, context), shortCircuit: true };
    packages.set(specifier, known);
    return known;
  },
});

function addressOf(specifier, parentURL) {
  if (!specifier.startsWith('#')) return new URL(specifier, parentURL).href;
  return `${root}${specifier.startsWith('#tests/') ? '' : 'src/'}${specifier.slice(1)}`;
}
