/** Prints the driver of each network adapter, and the product that this driver claims to belong to. */
export const adaptersScript = String.raw`
$NetworkClass = '{4d36e972-e325-11ce-bfc1-08002be10318}'
$Failures = New-Object Collections.ArrayList

function Read-Inventory($Phase, [scriptblock]$Query) {
  try { & $Query } catch {
    [void]$Failures.Add(@{ phase = $Phase; error_code = $_.Exception.HResult })
  }
}
function Get-PlainGuid($Value) { ([string]$Value).Trim('{', '}').ToLowerInvariant() }

$Devices = @(Read-Inventory 'network_devices' { Get-CimInstance Win32_NetworkAdapter })
$Drivers = @(Read-Inventory 'signed_drivers' { Get-CimInstance Win32_PnPSignedDriver -Filter "DeviceClass = 'NET'" })
$Services = @(Read-Inventory 'driver_services' { Get-CimInstance Win32_SystemDriver })
$Known = @(Get-NetAdapter -IncludeHidden | Sort-Object @{ Expression = { $_.Status -ne 'Up' } }, 'ifIndex')

function Read-NetworkClass($Driver, $Guid) {
  if ($Driver -notmatch ('^' + [regex]::Escape($NetworkClass) + '\\\d{4}$')) {
    return [ordered]@{ status = 'unavailable' }
  }
  $Entry = Get-ItemProperty -LiteralPath ('HKLM:\SYSTEM\CurrentControlSet\Control\Class\' + $Driver)
  $IsSame = (Get-PlainGuid $Entry.NetCfgInstanceId) -eq $Guid
  [ordered]@{
    status = $(if ($IsSame) { 'present' } else { 'identity_mismatch' })
    component_id = Limit-Text $Entry.ComponentId
    matching_device_id = Limit-Text $Entry.MatchingDeviceId
    inf = Limit-Text $Entry.InfPath
    inf_section = Limit-Text $Entry.InfSection
  }
}

function Read-DriverService($Name) {
  $Service = $Services | Where-Object { $Name -and $_.Name -eq $Name } | Select-Object -First 1
  if ($null -eq $Service) { return [ordered]@{ status = 'unavailable' } }
  $Record = [ordered]@{
    status = 'present'
    name = Limit-Text $Service.Name
    state = Limit-Text $Service.State
    file_status = 'not_collected'
  }
  $File = ([string]$Service.PathName).Replace('"', '')
  if (-not $File) { return $Record }
  if ($File.StartsWith('\SystemRoot\', [StringComparison]::OrdinalIgnoreCase)) {
    $File = $env:SystemRoot + $File.Substring(11)
  }
  if ($File.StartsWith('\??\')) { $File = $File.Substring(4) }
  $Record.file = Limit-Text ($File.Split('\')[-1])
  try {
    $Version = [Diagnostics.FileVersionInfo]::GetVersionInfo($File)
    $Record.file_status = 'present'
    $Record.product = Limit-Text $Version.ProductName
    $Record.company = Limit-Text $Version.CompanyName
    $Record.version = Limit-Text $Version.FileVersion
    $Record.description = Limit-Text $Version.FileDescription
  } catch { $Record.file_status = 'unavailable' }
  return $Record
}

$Adapters = @($Known | Select-Object -First 32 | ForEach-Object {
  $Adapter = $_
  $Errors = @()
  $Guid = Get-PlainGuid $Adapter.InterfaceGuid
  $Device = $Devices | Where-Object { $_.GUID -and (Get-PlainGuid $_.GUID) -eq $Guid } | Select-Object -First 1
  $InstanceId = $Device.PNPDeviceID
  if (-not $InstanceId) { $InstanceId = $Adapter.PnPDeviceID }
  $ServiceName = $Device.ServiceName
  $Class = [ordered]@{ status = 'unavailable' }
  $Driver = $null
  if ($InstanceId) {
    try {
      $Binding = Get-ItemProperty -LiteralPath ('HKLM:\SYSTEM\CurrentControlSet\Enum\' + $InstanceId)
      if (-not $ServiceName) { $ServiceName = $Binding.Service }
      $Class = Read-NetworkClass ([string]$Binding.Driver) $Guid
    } catch { $Errors += @{ phase = 'device_registry_binding'; error_code = $_.Exception.HResult } }
    $Driver = $Drivers | Where-Object { $_.DeviceID -eq $InstanceId } | Select-Object -First 1
  }
  $Signed = [ordered]@{ status = 'unavailable' }
  if ($null -ne $Driver) {
    $Signed = [ordered]@{
      status = 'present'
      inf = Limit-Text $Driver.InfName
      provider = Limit-Text $Driver.DriverProviderName
      version = Limit-Text $Driver.DriverVersion
      signed = $Driver.IsSigned
      signer = Limit-Text $Driver.Signer
    }
  }
  $Service = Read-DriverService $ServiceName
  $Candidates = @()
  if ($Service.product) {
    $Candidates = @([ordered]@{
      product = $Service.product
      company = $Service.company
      basis = 'bound_driver_service_file_metadata'
      confidence = 'candidate'
      interpretation = 'driver_product_not_proven_creating_application'
    })
  }
  [ordered]@{
    index = $Adapter.ifIndex
    interface_guid = Limit-Text $Adapter.InterfaceGuid
    name = Limit-Text $Adapter.Name
    description = Limit-Text $Adapter.InterfaceDescription
    hardware_interface = $Adapter.HardwareInterface
    device_status = $(if ($InstanceId) { 'present' } else { 'unavailable' })
    pnp_instance_id = Limit-Text $InstanceId
    manufacturer = Limit-Text $Device.Manufacturer
    errors = $Errors
    network_class = $Class
    signed_driver = $Signed
    driver_service = $Service
    software_candidates = $Candidates
    creator_status = 'unknown'
    association_method = 'interface_guid_to_device_id_to_bound_driver_service'
    interpretation = 'current_driver_binding_not_historical_creation_proof'
  }
})

$IsPartial = $Failures.Count -gt 0 -or @($Adapters | Where-Object { $_.errors.Count -gt 0 }).Count -gt 0
ConvertTo-Json -Compress -Depth 6 -InputObject ([ordered]@{
  status = $(if ($IsPartial) { 'partial' } else { 'present' })
  captured_at = [DateTime]::UtcNow.ToString('o')
  adapters = $Adapters
  errors = @($Failures.ToArray())
  scope = 'current_adapter_driver_bindings'
  limits = @{ adapters = 32; network_class_entries = 32 }
  truncated = @{ adapters = $Known.Count -gt 32 }
  not_collected = @('mac_addresses', 'full_paths', 'full_software_inventory')
})
`
