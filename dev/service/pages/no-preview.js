/** The page loads this file in place of `preview.js` in tests that don't look at the preview. */
export function showPreview() {}
