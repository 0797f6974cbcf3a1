/** All checks that a change must pass: `npm test`. */
import { run, setUp } from './setup.mjs';

setUp('test');
run('npm', ['run', '--silent', 'lint']);
run('npm', ['run', '--silent', 'types']);
run('npx', ['vitest', 'run', ...process.argv.slice(2)]);
