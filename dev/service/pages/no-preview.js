/** In the place of `preview.js` where nobody looks at it. */
export function showPreview() {}
