export const noiseSuppressionSupported = () => false
