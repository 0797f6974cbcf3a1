/** Does nothing. Most tests don't look at the preview, so the page loads this file in place of `preview.js`. */
export function showPreview() {}
