import { registerHooks, type ResolveFnOutput } from 'node:module';

/**
 * Makes the query builder load in 0.1 s instead of more than a second. Node reads a package's manifest
 * again for each of its ES modules, and this package has a hundred of them and a manifest of 180 KB;
 * its CommonJS files are the same code without that. Call it before anything imports the database.
 */
export function loadDrizzleAsCommonJs(): void {
  const resolved = new Map<string, ResolveFnOutput>();
  registerHooks({
    resolve(specifier, context, nextResolve) {
      const known = resolved.get(specifier);
      if (known) return known;
      const found = nextResolve(specifier, context);
      if (!/\/node_modules\/drizzle-orm\/.*\.js$/.test(found.url)) return found;
      const commonJs: ResolveFnOutput = {
        ...found,
        url: found.url.replace(/\.js$/, '.cjs'),
        format: 'commonjs',
        shortCircuit: true,
      };
      if (specifier.startsWith('drizzle-orm')) resolved.set(specifier, commonJs);
      return commonJs;
    },
  });
}
