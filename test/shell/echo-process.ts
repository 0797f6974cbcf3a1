/** A utility process that sends back what it gets. */
import { receiveParentPort } from '#platform/shell/parent-port.ts';

receiveParentPort((port) => port.onMessage((message) => port.post({ echo: message })));
