/*
 * Builds the bundles whose sources have changed and prints their names.
 */
import { buildChanged } from './bundles.js'
import { preparePackages } from './prepare.js'

preparePackages()
const built = await buildChanged()
console.log(built.length > 0 ? `Built ${built.join(', ')}.` : 'Nothing has changed.')
