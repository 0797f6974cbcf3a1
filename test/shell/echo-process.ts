/** Sends back each message that it gets. Tests run this file in a process of its own. */
import { receiveParentPort } from '#platform/shell/parent-port.ts';

receiveParentPort((port) => port.onMessage((message) => port.post({ echo: message })));
